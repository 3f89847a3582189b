// Images of other writers on the GPU: how they describe memory, weights and activations.
#include "engine/foreign_image.h"

#include <cstdlib>

#include "engine/core/check.h"
#include "opencl_probe/opencl_probe.h"

#include "long_image.h"

namespace nyxe::engine::testing {
namespace {

// Each round takes one ForeignNet as writer and as judge: for_gpu makes the image, and check is
// given the net loaded from it. The bound must therefore be set before the second for_gpu and stay
// as it is until the second check.
TEST(ForeignGpuImage, Runs) {
    opencl_probe::guard_buffers(true);
    for (const char* images : {"", "1"}) {
        SCOPED_TRACE(*images != 0 ? "images" : "buffers");
        *images != 0 ? setenv("NYXE_TENSOR_IMAGES", images, 1) : unsetenv("NYXE_TENSOR_IMAGES");
        ForeignNet foreign;
        LoadedNet net(foreign.for_gpu());
        foreign.check(net);
        foreign.bound = 0.25f;                 // which only the environment tells
        LoadedNet bounded(foreign.for_gpu(0)); // nor need it have a workspace
        foreign.check(bounded);
    }
    // The environment belongs to the whole process, so a setting left behind would reach the tests
    // that run later.
    unsetenv("NYXE_TENSOR_IMAGES");
}

TEST(ForeignGpuImage, IsRefusedWhenDamaged) {
    const Model model = ForeignNet().for_gpu();
    // Each damage is done to a fresh copy, so the cases do not add up. The callback gets the
    // header, the planner's words and the words of the second layer in the middle list.
    const auto code = [&](const auto& damage) {
        Model copy = model;
        KelN_Net& net = header(copy);
        damage(net, &net.at<std::uint32_t>(net.planner), &net.at<std::uint32_t>(net.element(net.middle, 1)));
        return check_image(net);
    };
    // The untouched image has to pass, or the refusals below would prove nothing about the damage.
    EXPECT_EQ(code([](auto&, auto*, auto*) {}), kNetOk);
    // Two steps lead to the number: plan[3] is the offset of the map, and the map's first word is
    // the offset of the first number.
    const auto first_number = [](KelN_Net& net, const std::uint32_t* plan) -> std::uint32_t& {
        return net.at<std::uint32_t>(net.at<std::uint32_t>(plan[3]));
    };
    EXPECT_EQ(code([&](auto& net, auto* plan, auto*) { first_number(net, plan) = 3; }), kNetInvalid) << "no such block";
    // The map's first entry now points just behind the last byte of the image.
    EXPECT_EQ(code([](auto& net, auto* plan, auto*) { net.template at<std::uint32_t>(plan[3]) = net.image_size; }),
              kNetInvalid);
    EXPECT_EQ(code([](auto& net, auto*, auto* layer) {
                  // Only 24 bytes remain from here to the end. The old environment's first word is
                  // copied there, so that the new place begins as the old one did and only its
                  // length is wrong.
                  const std::uint32_t last = net.image_size - 24;
                  net.template at<std::uint32_t>(last) = net.template at<std::uint32_t>(layer[1]);
                  layer[1] = last;
              }),
              kNetInvalid)
        << "an environment that ends behind the image";
    EXPECT_EQ(code([](auto& net, auto*, auto* layer) {
                  // Rows of the weights so far apart that the last one lies outside of the file.
                  net.template at<std::uint32_t>(net.template at<std::uint32_t>(layer[6]) + 24) = 1 << 20;
              }),
              kNetInvalid);

    // Whatever number is wrong, nothing outside of the image is read.
    for (std::size_t place = 0; place + 4 <= model.image.size(); place += 4)
        for (const std::uint32_t wrong : {0u, 1u, 160u, 0x7fffffffu, 0x80000008u, 0xffffffffu, 0xfffffff8u}) {
            // One aligned word is replaced at a time. The values include some near the upper end,
            // where a small addition wraps: 0xfffffff8 + 8 is 0 in 32 bits.
            const Model damaged = [&] {
                Model copy = model;
                std::memcpy(copy.image.data() + place, &wrong, sizeof wrong);
                return copy;
            }();
            // check_image gets no length besides what the header says, so images that claim more
            // bytes than the file holds are left out.
            if (qubo_query_model(damaged.image.data(), kImageSize) > damaged.image.size()) continue;
            // A fresh copy has no spare room from earlier growth, so a memory checker can notice a
            // read behind its end. The result is ignored, since a changed word may still give a
            // valid image.
            std::vector<std::uint8_t> exact = damaged.image;
            check_image(*reinterpret_cast<KelN_Net*>(exact.data()));
        }
}

TEST(ForeignGpuImage, WeightsOfPointsStandByInput) {
    Model model = ForeignNet().for_gpu();
    KelN_Net& net = header(model);
    const auto* layer = &net.at<std::uint32_t>(net.element(net.middle, 1));
    std::uint32_t* shape = &net.at<std::uint32_t>(net.at<std::uint32_t>(layer[6]) + 44);
    shape[0] = 1; // an input too few
    shape[1] = 9;
    LoadedNet loaded(model);
    // Creation accepts the changed shape; the error comes from the run.
    ASSERT_EQ(loaded.create(), kNetOk);
    EXPECT_EQ(qubo_net_run(loaded.get(), 0), kNetInvalid);
}

// Scales and normalisations, too, end as their environment says: a flag, then the bound. Slopes are the last constant.
TEST(ForeignGpuImage, SaysInItsEnvironmentsHowScalesAndNormalisationsEnd) {
    // The flag is the index of a 32 bit word in the environment, and the bound is the word after
    // it: 76 / 4 = 19 for the flag gives 20 for the bound.
    struct Layer {
        KelN_OpType type;
        std::uint32_t environment, flag;
    };
    for (const Layer& one : {Layer{KelN_OpType::Scale, 287, 76 / 4}, Layer{KelN_OpType::Scale, 701, 76 / 4},
                             Layer{KelN_OpType::InstanceNorm, 280, 748 / 4}}) {
        SCOPED_TRACE(one.environment);
        NetWriter writer(kRunnerOpenCl);
        const std::uint32_t from = writer.input({{1, 2, 1, 2, 1}}), to = writer.tensor();
        const std::uint32_t layer = writer.layer(one.type, {&from, 1}, {&to, 1});
        const float constants[3][2] = {{2, 4}, {1, -1}, {0.5f, 0.25f}}; // factors, biases, slopes
        for (const auto& values : constants) writer.constant(layer, {{2, 1, 1, 1, 1}, kF32, 2}, values);
        writer.output(to);
        Model model = writer.finish();
        // Looked up anew at each call, because in_long_form gives the layer another environment
        // and the model is assigned anew.
        const auto environment = [&] {
            return &header(model).at<std::uint32_t>(header(model).at<KelN_Layer>(layer).environment);
        };
        // The id goes in before the conversion, which replaces this record; flag and bound go in
        // afterwards, or they would stay behind in the old one.
        environment()[0] = kIdBit | one.environment;
        model = in_long_form(model);
        environment()[one.flag] = 1;
        reinterpret_cast<float&>(environment()[one.flag + 1]) = 2.5f;

        LoadedNet net(model);
        ASSERT_EQ(net.create(), kNetOk);
        const float in[] = {-1, 1, -1, 1}; // as they are after a normalisation
        float out[4];
        qubo_set_input_data(net.get(), 0, in);
        qubo_set_output_data(net.get(), 0, out);
        ASSERT_EQ(qubo_net_run(net.get(), 0), kNetOk);
        // The first channel gives -1 * 2 + 1 = -1, times slope 0.5 = -0.5, and 1 * 2 + 1 = 3, cut
        // to 2.5. The second gives -1 * 4 - 1 = -5, times 0.25 = -1.25, and again 3, cut to 2.5.
        constexpr float kExpected[] = {-0.5f, 2.5f, -1.25f, 2.5f};
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(out[i], kExpected[i], 1e-5);
    }
}

} // namespace
} // namespace nyxe::engine::testing
