// Nets come and go on the GPU and leave nothing behind, whatever fails.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <numeric>
#include <thread>

#include <unistd.h>

#include "engine/caller_buffers.h"
#include "engine/core/net.h"
#include "engine/layers/arrangement.h"
#include "engine/layers/convolution.h"
#include "engine/layers/elementwise.h"
#include "engine/one_layer.h"
#include "engine/opencl/dump.h"
#include "engine/opencl/long_image.h"
#include "engine/opencl/work_size.h"
#include "ocl/ocl_env.h"
#include "opencl_probe/opencl_probe.h"

namespace nyxe::engine::testing {
namespace {

// Even, because the pooling in small_net() halves it: the convolution pads by 1 and keeps 40 x 40,
// and the average leaves 20 x 20.
constexpr std::uint32_t kSide = 40;

// A convolution, and its result's average.
Model small_net(bool half = false) {
    // Takes the 3 channels to 8 and returns a finished net that tests load as often as they like.
    // Many tests depend on its form: the convolution is element 0 of the middle layers and the
    // pooling element 1, and there is one input and one output. `half` is passed on to the writer.
    NetWriter writer(kRunnerOpenCl, half);
    const std::uint32_t picture = writer.input({{1, 3, kSide, kSide, 1}});
    const std::uint32_t features = writer.tensor(), result = writer.tensor();
    const std::uint32_t layer = writer.layer(KelN_OpType::Conv, {&picture, 1}, {&features, 1});
    auto& conv = writer.parameters<KelN_ConvLayer>(layer);
    conv.channels = 8;
    conv.kernel_h = conv.kernel_w = 3;
    conv.pad_top = conv.pad_left = conv.pad_bottom = conv.pad_right = 1;
    std::vector<float> weights(8 * 3 * 9);
    // Whole numbers from -3 to 3, which half precision holds exactly. The dump test below repeats
    // this formula to know what it should find.
    for (std::size_t i = 0; i < weights.size(); ++i) weights[i] = static_cast<float>(i % 7) - 3;
    writer.constant(layer, {{8, 3, 3, 3, 1}}, weights.data());
    const std::uint32_t pooling = writer.layer(KelN_OpType::Pooling, {&features, 1}, {&result, 1});
    auto& pool = writer.parameters<KelN_PoolingLayer>(pooling);
    pool.kernel_h = pool.kernel_w = pool.stride_h = pool.stride_w = 2;
    pool.method = kAverage;
    writer.output(result);
    return writer.finish();
}

// Owns the input and the output of small_net() and runs the net with them. The net is given
// pointers into these vectors, so a Feed has to live as long as runs use them. The seed shifts the
// input, so that two feeds can be told apart by their results.
struct Feed {
    std::vector<float> input = std::vector<float>(3 * kSide * kSide),
                       output = std::vector<float>(8 * kSide * kSide / 4);

    explicit Feed(int seed = 0) {
        for (std::size_t i = 0; i < input.size(); ++i) input[i] = static_cast<float>((i * 31 + seed) % 17);
    }
    std::uint32_t operator()(LoadedNet& net) {
        // Wipes the last result, so that a run which writes nothing cannot pass with the output of
        // the run before.
        std::fill(output.begin(), output.end(), -1.0f);
        qubo_set_input_data(net.get(), 0, input.data());
        qubo_set_output_data(net.get(), 0, output.data());
        return qubo_net_run(net.get(), 0);
    }
};

TEST(GpuNets, LeaveNothingBehindInAHundredRounds) {
    const int before = opencl_probe::objects();
    const Model model = small_net();
    // One LoadedNet goes through all rounds, so create() also has to work again after release().
    LoadedNet net(model);
    Feed run;
    std::vector<float> first;
    for (int round = 0; round < 100; ++round) {
        ASSERT_EQ(net.create(), kNetOk);
        EXPECT_GT(opencl_probe::objects(), before);
        ASSERT_EQ(run(net), kNetOk);
        // The first round sets the measure for the other 99. The number of objects is compared in
        // each round and not at the end, so a leak stops the test in the round where it happens.
        if (round == 0) first = run.output;
        ASSERT_EQ(run.output, first);
        ASSERT_EQ(net.release(), kNetOk);
        ASSERT_EQ(opencl_probe::objects(), before);
    }
}

TEST(GpuNets, AllocateTheirWorkspaceWhenAsked) {
    const int before = opencl_probe::objects();
    Model model = small_net();
    const auto size = [](const auto& bytes) { return static_cast<std::uint32_t>(bytes.size()); };
    KelN_Net* net = nullptr;
    // Goes through the C functions and not through LoadedNet, so the test itself has to destroy
    // the net before it counts the objects.
    ASSERT_EQ(qubo_create_net_alloc(&net, model.image.data(), size(model.image), model.weights.data(),
                                    size(model.weights), nullptr),
              kNetOk);
    EXPECT_EQ(qubo_query_model(net, kCapability2), 1u);
    // The workspace that is reported must be the size that stands in the model's header.
    EXPECT_EQ(qubo_query_model(net, kRunnerWorkspace), header(model).workspace_size);
    Feed given;
    qubo_set_input_data(net, 0, given.input.data());
    qubo_set_output_data(net, 0, given.output.data());
    EXPECT_EQ(qubo_net_run(net, 0), kNetOk);
    EXPECT_EQ(qubo_net_destroy(net), kNetOk);
    EXPECT_EQ(opencl_probe::objects(), before);
}

// A phone's GPU also draws its screen.
TEST(GpuNets, LetOthersGoFirst) {
    using ocl::OclEnv, ocl::Priority;
    // A driver to imitate, and the properties that a context and a queue should be made with when
    // low priority is asked for.
    struct Maker {
        const char *name, *extensions;
        std::vector<long> context, queue;
    };
    // Only the first maker is asked through the context. ARM is asked through the queue, and just
    // when the extension for priority hints is there; Imagination gets nothing even with it.
    for (const Maker& maker :
         {Maker{"QUALCOMM", "", {0x40c2, 0x40c3, 0x40c9, 0x40cc}, {}},
          Maker{"ARM", "cl_khr_fp16 cl_khr_priority_hints", {}, {0x1096, 4}}, Maker{"ARM", "cl_khr_fp16", {}, {}},
          Maker{"Imagination", "cl_khr_priority_hints", {}, {}}}) {
        SCOPED_TRACE(maker.name);
        opencl_probe::pretend(maker.name, maker.extensions);
        ASSERT_NE(OclEnv::OclEnvCreate("", Priority::kLow), nullptr);
        EXPECT_EQ(opencl_probe::context_properties(), maker.context);
        EXPECT_EQ(opencl_probe::queue_properties(), maker.queue);
        // Without a priority neither list may hold anything. This also clears what the first
        // creation left, so the net below has to ask anew to pass.
        ASSERT_NE(OclEnv::OclEnvCreate(""), nullptr); // as the merge's
        EXPECT_TRUE(opencl_probe::context_properties().empty() && opencl_probe::queue_properties().empty());
        // A net asks for the same, whatever comes of it without this maker's kernels.
        LoadedNet(small_net()).create();
        EXPECT_EQ(opencl_probe::context_properties(), maker.context);
        EXPECT_EQ(opencl_probe::queue_properties(), maker.queue);
    }
    opencl_probe::pretend("");
}

// Counts the driver's calls in one good round, then repeats the round once for each call and lets
// that one fail. Each time the failure must either be reported or do no harm to the result, the
// next run must be good, and the number of objects must return to where it was.
TEST(GpuNets, ReportEveryFailureOfTheDriverAndUndoWhatTheyBegan) {
    const Model model = small_net();
    const int before = opencl_probe::objects();
    Feed run;
    // With 0 no call fails, so the round that follows shows how many calls there are.
    opencl_probe::fail_call(0);
    {
        LoadedNet net(model);
        ASSERT_EQ(net.create(), kNetOk);
        ASSERT_EQ(run(net), kNetOk);
    }
    // Read after the block, when the net is gone, so the calls that take it down are counted and
    // made to fail as well.
    const int calls = opencl_probe::calls();
    const std::vector<float> good = run.output;
    // Keeps the loop from passing because it had next to nothing to try.
    ASSERT_GT(calls, 60);
    int created = 0, reported = 0;
    for (int call = 1; call <= calls; ++call) {
        LoadedNet net(model);
        opencl_probe::fail_call(call);
        const std::uint32_t result = net.create();
        // A failed create() must leave no net behind, and a successful one must give one.
        EXPECT_EQ(result == kNetOk, net.get() != nullptr) << "call " << call;
        if (result == kNetOk) {
            ++created;
            const std::uint32_t code = run(net);
            // Some failures need not end the run, but then the output has to be right. A wrong
            // result with kNetOk is what must not happen.
            EXPECT_TRUE(code != kNetOk || run.output == good) << "call " << call;
            reported += code != kNetOk;
            if (code != kNetOk) {
                // The next run is as good as ever.
                EXPECT_EQ(run(net), kNetOk) << "call " << call;
                EXPECT_EQ(run.output, good) << "call " << call;
            }
            // The code is not looked at, since the failing call may be one of those made here.
            // What counts is the number of objects below.
            net.release();
        }
        opencl_probe::fail_call(0);
        // The net goes out of scope only after this line. When create() failed, it must therefore
        // have undone its own work by now, without help from a destructor.
        ASSERT_EQ(opencl_probe::objects(), before) << "call " << call;
    }
    // Shows that the loop met both kinds of failure: calls that stop create() are not the only
    // ones tried, and some runs did report an error.
    EXPECT_GT(created, 10);
    EXPECT_GT(reported, 5);
}

// Transformed weights are made in the first run and kept.
TEST(GpuNets, RunAsWellAsEverAfterAFirstRunThatFailed) {
    // 64 channels in and out with a 3x3 kernel, the kind of convolution whose weights are
    // transformed. Without pads, 8 x 8 becomes 6 x 6.
    NetWriter writer(kRunnerOpenCl);
    const std::uint32_t from = writer.input({{1, 64, 8, 8, 1}}), to = writer.tensor();
    const std::uint32_t layer = writer.layer(KelN_OpType::Conv, {&from, 1}, {&to, 1});
    auto& conv = writer.parameters<KelN_ConvLayer>(layer);
    conv.channels = 64;
    conv.kernel_h = conv.kernel_w = 3;
    std::vector<float> weights(64 * 64 * 9);
    for (std::size_t i = 0; i < weights.size(); ++i) weights[i] = static_cast<float>(i % 7) - 3;
    writer.constant(layer, {{64, 64, 3, 3, 1}}, weights.data());
    writer.output(to);
    LoadedNet net(writer.finish());
    const std::vector<float> in(64 * 8 * 8, 1);
    std::vector<float> out(64 * 6 * 6), good;
    const auto run = [&] {
        std::fill(out.begin(), out.end(), -1.0f);
        qubo_set_input_data(net.get(), 0, in.data());
        qubo_set_output_data(net.get(), 0, out.data());
        return qubo_net_run(net.get(), 0);
    };
    int calls = 0, failed = 0;
    // The bound is still 0 when the loop begins. Round 0 lets nothing fail and sets `calls` and
    // `good`, and the loop then goes on through each call of a run.
    for (int call = 0; call <= calls; ++call) {
        // A new net in each round makes each run a first one. fail_call() comes after create(), so
        // the count covers the run alone.
        ASSERT_EQ(net.create(), kNetOk);
        opencl_probe::fail_call(call);
        const std::uint32_t result = run();
        if (call == 0) calls = opencl_probe::calls();
        if (call == 0) good = out;
        opencl_probe::fail_call(0);
        if (result != kNetOk) {
            ++failed;
            // If the failed run had kept half-made weights as finished ones, this second run would
            // succeed and `out` would differ below.
            ASSERT_EQ(run(), kNetOk) << "call " << call;
        }
        // Also holds for runs that reported success although one of their calls failed.
        ASSERT_EQ(out, good) << "call " << call;
        ASSERT_EQ(net.release(), kNetOk);
    }
    EXPECT_GT(failed, 10);
}

// Those would take the GPU's memory for their own.
TEST(GpuNets, RefuseOperatorsOfTheProcessor) {
    Model model = small_net();
    KelN_Net& image = header(model);
    // Element 0 is the convolution, so 1 is the pooling. The reference points into the model's own
    // image, and the loop changes that image in place.
    const auto& pooling = image.at<KelN_Layer>(image.element(image.middle, 1));
    constexpr std::uint32_t kPooling = 110, kFlatten = 252;
    for (const std::uint32_t operator_of_the_processor : {kPooling, kFlatten}) {
        // `environment` holds the place of a word with the operator's number. Replacing it is
        // enough to ask for another operator, while the layer and its tensors stay as they were.
        // Both numbers must be refused, the one for pooling too, though the layer is a pooling.
        image.at<std::uint32_t>(pooling.environment) = kIdBit | operator_of_the_processor;
        EXPECT_EQ(LoadedNet(model).create(), kNetInvalid);
    }
}

// Writers give the input and output of layers that have nothing to do the same memory.
TEST(GpuNets, LeaveTensorsWhereTheyAreAndKeepTheirElementsInOrder) {
    // With 6 rows the shape stays {1, 4, 6, 10}. With 4 it becomes {1, 6, 4, 10}: the 240 elements
    // keep their order, but channels and rows begin at other places.
    for (const std::uint32_t rows : {6u, 4u}) {
        NetWriter writer(kRunnerOpenCl);
        const std::uint32_t from = writer.input({{1, 4, 6, 10, 1}}), to = writer.tensor();
        const std::uint32_t layer = writer.layer(KelN_OpType::Reshape, {&from, 1}, {&to, 1});
        const std::uint32_t shape[] = {1, 24 / rows, rows, 10};
        std::copy_n(shape, 4, writer.parameters<KelN_ReshapeLayer>(layer).shape);
        writer.output(to);
        Model model = writer.finish();
        KelN_Net& image = header(model);
        image.at<std::uint32_t>(image.at<KelN_Layer>(layer).environment) = kIdBit | 278;
        // Puts the result where the input lies. A layer that moved elements while it read them
        // would now overwrite what it still needs.
        image.at<KelN_Tensor>(to).block = image.at<KelN_Tensor>(from).block;

        LoadedNet net(model);
        ASSERT_EQ(net.create(), kNetOk);
        std::vector<float> in(240), out(240);
        // Counts from 1, so no element equals the zeros that `out` starts with, and each element
        // tells where it came from.
        std::iota(in.begin(), in.end(), 1.0f);
        qubo_set_input_data(net.get(), 0, in.data());
        qubo_set_output_data(net.get(), 0, out.data());
        // The second run starts with memory the first has used, so it fails if a run leaves its
        // shared block in another state than it needs.
        for (int run = 0; run < 2; ++run) {
            ASSERT_EQ(qubo_net_run(net.get(), 0), kNetOk);
            EXPECT_EQ(out, in);
        }
    }
}

// Pairs inputs that are just right with ones that are just wrong, so that each refusal is seen to
// come from the one number that changed. Some mistakes show when the net is created, others when
// it runs or is reshaped.
TEST(GpuNets, RefuseWhatKernelsWouldReadOutside) {
    const auto one = [](std::size_t) { return 1; };
    // The sum has 3 channels and needs a slope for each. Two slopes or none would let a kernel
    // read past the constant, and the code after kPReluActivation is refused too.
    const auto activated = [&](std::uint32_t code, std::uint32_t slopes) {
        OneLayer sum(KelN_OpType::Eltwise);
        sum.parameters<KelN_EltwiseLayer>().activation = code;
        sum.input(Values<float>({1, 3, 4, 5}, one)).input(Values<float>({1, 3, 4, 5}, one));
        if (slopes > 0) sum.constant(Values<float>({slopes}, one));
        return sum.on(kRunnerOpenCl).run_code();
    };
    EXPECT_EQ(activated(kPReluActivation, 3), kNetOk);
    EXPECT_EQ(activated(kPReluActivation, 2), kNetInvalid);
    EXPECT_EQ(activated(kPReluActivation, 0), kNetInvalid);
    EXPECT_EQ(activated(kPReluActivation + 1, 3), kNetInvalid);

    // A stride wider than the picture is fine, as the kernel still has its first position.
    // INT32_MAX is refused as unsupported and not as invalid.
    const auto strided = [&](std::uint32_t stride) {
        OneLayer convolution(KelN_OpType::Conv);
        convolution.parameters<KelN_ConvLayer>().stride_w = stride;
        convolution.input(Values<float>({1, 1, 4, 5}, one)).constant(Values<float>({1}, one));
        return convolution.on(kRunnerOpenCl).run_code();
    };
    EXPECT_EQ(strided(64), kNetOk);
    EXPECT_EQ(strided(INT32_MAX), kNetUnsupported);

    // The input has 6 channels to multiply with as many rows. With 5 rows, the sixth would be read
    // from behind the constant.
    const auto multiplied = [&](std::uint32_t rows) {
        OneLayer product(KelN_OpType::MatMul);
        product.parameters<KelN_MatMulLayer>().order = KelN_MatMulLayer::kConstantSecond;
        product.parameters<KelN_MatMulLayer>().output_extent = 7;
        product.input(Values<float>({1, 6, 1, 1}, one)).constant(Values<float>({1, 1, rows, 7}, one));
        return product.on(kRunnerOpenCl).run_code();
    };
    EXPECT_EQ(multiplied(6), kNetOk);
    EXPECT_EQ(multiplied(5), kNetInvalid);

    // No kernel pools by windows of three dimensions, and the net says so before it runs.
    NetWriter writer(kRunnerOpenCl);
    const std::uint32_t solid = writer.input({{1, 1, 4, 4, 4}, kF32, kPlanar5D});
    const std::uint32_t pooled = writer.tensor({.layout = kPlanar5D});
    const std::uint32_t pooling = writer.layer(KelN_OpType::Pooling3D, {&solid, 1}, {&pooled, 1});
    auto& windows = writer.parameters<KelN_Pooling3DLayer>(pooling);
    // Walks over the fields from kernel_d to stride_w as if they were an array. That works only
    // while they lie next to each other and have this type, so a field put between them would be
    // set to 2 as well.
    for (std::uint32_t* size = &windows.kernel_d; size <= &windows.stride_w; ++size) *size = 2;
    windows.global = 1;
    writer.output(pooled);
    Model model = writer.finish();
    EXPECT_EQ(LoadedNet(model).create(), kNetOk);
    // The same net with one word changed: pooling over the whole input has a kernel, and windows
    // do not.
    header(model).at<KelN_Pooling3DLayer>(pooling).global = 0;
    EXPECT_EQ(LoadedNet(model).create(), kNetNoRunner);

    NetWriter other(kRunnerOpenCl);
    const std::uint32_t image = other.input({{1, 1, 4, 4, 1}}), joined = other.tensor(),
                        three[] = {image, image, image};
    // Written as a Concat because that takes three inputs. The class and the operator are then
    // replaced in the finished image.
    const std::uint32_t slice = other.layer(KelN_OpType::Concat, three, {&joined, 1});
    other.output(joined);
    model = other.finish();
    header(model).at<KelN_Layer>(slice).class_word = kIdBit | 391; // BilateralSliceApply, as others write it
    header(model).at<std::uint32_t>(header(model).at<KelN_Layer>(slice).environment) = kIdBit | 393;
    EXPECT_EQ(LoadedNet(model).create(), kNetNoRunner);

    // Two rows share their chroma: the last of an odd number would leave none.
    TensorForm camera;
    camera.layout = kNv21;
    OneLayer picture(KelN_OpType::RGBToNV21, {camera});
    picture.input(Values<float>({1, 3, 5, 20}, one));
    EXPECT_EQ(picture.on(kRunnerOpenCl).run_code(), kNetUnsupported);

    // So many planes that their number begins anew at 1.
    LoadedNet net(small_net());
    ASSERT_EQ(net.create(), kNetOk);
    // 641 * 6700417 is 4294967297, one more than 2^32, so in 32 bits the product is 1. A size
    // check that multiplied without looking for the overflow would find this shape small enough.
    const std::uint32_t shape[] = {641, 6700417, 1, 1, 1};
    qubo_set_input_shape5d(net.get(), 0, shape);
    // Setting the shape reports nothing here; the refusal comes when the net is reshaped for it.
    EXPECT_EQ(KelN_Net_ReshapeIfDirty(*net.get()), kNetInvalid);
}

// Where the two processors would find a buffer's elements at different places, there is no right one.
TEST(GpuNets, ReadBuffersAsTheProcessorDoesOrRefuseThem) {
    // A buffer as a caller describes it, and the code the GPU should answer with. The processor
    // has to take all of them.
    struct Buffer {
        Shape shape;
        std::uint32_t layout;
        std::array<std::uint32_t, 4> steps;
        std::uint32_t code;
    };
    // Rows of the table often differ in one thing. Steps of {1, 1, 16, 1} are fine for one channel
    // and refused for two, and interleaved steps of 64 for one batch but not for two. Camera
    // pictures are refused with two batches, an odd height or an odd width.
    const Buffer buffers[] = {
        {{1, 2, 3, 5, 1}, kPlanar, {8, 1, 1, 1}, kNetOk},
        {{2, 2, 3, 5, 1}, kPlanar, {8, 32, 1, 1}, kNetOk},
        {{2, 2, 3, 5, 1}, kPlanar, {8, 32, 32, 1}, kNetOk},
        {{1, 2, 3, 5, 1}, kPlanar, {8, 1, 32, 1}, kNetInvalid},
        {{2, 1, 3, 5, 1}, kPlanar, {1, 1, 16, 1}, kNetOk},
        {{2, 2, 3, 5, 1}, kPlanar, {1, 1, 16, 1}, kNetInvalid},
        {{1, 3, 4, 5, 1}, kInterleaved, {4, 1, 1, 64}, kNetOk},
        {{2, 3, 4, 5, 1}, kInterleaved, {4, 1, 1, 64}, kNetInvalid},
        {{1, 2, 4, 6, 1}, kNv21, {16, 1, 1, 1}, kNetOk},
        {{2, 2, 4, 6, 1}, kNv21, {1, 1, 1, 1}, kNetInvalid},
        {{1, 2, 5, 6, 1}, kNv21, {1, 1, 1, 1}, kNetInvalid},
        {{1, 2, 4, 5, 1}, kNv21, {1, 1, 1, 1}, kNetInvalid},
    };
    for (const Buffer& buffer : buffers) {
        std::vector<std::uint8_t> data(1024), expected, result;
        // Each of the first 256 bytes has a value of its own, so a byte taken from the wrong place
        // shows in the result.
        for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<std::uint8_t>(i);
        // The processor must come first, because its result is what the GPU's is held against.
        for (const std::uint32_t runner : {kRunnerCpu, kRunnerOpenCl}) {
            const bool picture = buffer.layout == kNv21, gpu = runner == kRunnerOpenCl;
            // The nets for camera pictures differ in type between the two runners, but the
            // caller's buffers hold bytes in both cases.
            const std::uint32_t type = picture && !gpu ? kU8 : kF32, layout = picture ? kNv21 : kPlanar;
            NetWriter writer(runner);
            const std::uint32_t in = writer.input({buffer.shape, type, layout});
            const std::uint32_t out = writer.tensor({.type = type, .layout = layout});
            writer.layer(KelN_OpType::ChannelShuffle, {&in, 1}, {&out, 1});
            writer.output(out);
            LoadedNet net(writer.finish());
            // Creating succeeds even where the buffer will be refused, as the net has not seen the
            // buffer yet.
            ASSERT_EQ(net.create(), kNetOk);
            // Zeros in both results, so that bytes which neither run writes compare as equal.
            result.assign(data.size(), 0);
            qubo_set_input_data_type(net.get(), 0, kU8);
            qubo_set_input_layout(net.get(), 0, buffer.layout);
            qubo_set_input_shape4d(net.get(), 0, buffer.steps.data());
            qubo_set_input_data(net.get(), 0, data.data());
            qubo_set_output_data_type(net.get(), 0, kU8);
            qubo_set_output_data(net.get(), 0, result.data());
            EXPECT_EQ(qubo_net_run(net.get(), 0), gpu ? buffer.code : std::uint32_t{kNetOk}) << &buffer - buffers;
            if (!gpu) expected = result;
        }
        if (buffer.code == kNetOk) {
            EXPECT_EQ(result, expected) << &buffer - buffers;
        }
    }
}

// Work items make several channels at once, also where the layer has fewer left.
TEST(GpuNets, ReadNothingBehindTheirWeights) {
    // Kernels whose outputs leave a rest of one when taken by fours: 5, 65 and 1. The many inputs
    // make the weights large.
    struct Kernel {
        KelN_OpType type;
        std::uint32_t inputs, outputs, size;
    };
    // Has to be on before the layers make their buffers, and is turned off at the end for the
    // tests that follow.
    opencl_probe::guard_buffers(true);
    for (const Kernel& kernel : {Kernel{KelN_OpType::Conv, 300, 5, 3}, Kernel{KelN_OpType::Conv, 300, 65, 3},
                                 Kernel{KelN_OpType::DeConv, 300, 1, 4}}) {
        OneLayer layer(kernel.type);
        // Generic, because the two layers have parameters of different types that share these
        // field names.
        const auto set = [&](auto& conv) {
            conv.channels = kernel.outputs;
            conv.kernel_h = conv.kernel_w = kernel.size;
        };
        if (kernel.type == KelN_OpType::Conv)
            set(layer.parameters<KelN_ConvLayer>());
        else
            set(layer.parameters<KelN_DeConvLayer>());
        const auto one = [](std::size_t) { return 1; };
        layer.input(Values<float>({1, kernel.inputs, 6, 6}, one))
            .constant(Values<float>({kernel.outputs, kernel.inputs, kernel.size, kernel.size}, one));
        // Just the code counts here. With ones everywhere, the numbers would say little.
        EXPECT_EQ(layer.on(kRunnerOpenCl).run_code(), kNetOk);
    }
    opencl_probe::guard_buffers(false);
}

TEST(GpuNets, RunOnTwoThreadsAsTheyDoOneAfterTheOther) {
    const Model models[] = {small_net(false), small_net(true)};
    // Does ten rounds with a net of its own in each, so that creating and releasing overlap
    // between the threads as well as running. It reports trouble by leaving `result` empty, which
    // is also what happens when a round differs from the one before.
    const auto rounds = [&](int which, std::vector<float>& result) {
        Feed run(which);
        for (int round = 0; round < 10; ++round) {
            LoadedNet net(models[which]);
            if (net.create() != kNetOk || run(net) != kNetOk || (round > 0 && run.output != result))
                return result.clear();
            result = run.output;
        }
    };
    std::vector<float> alone[2], together[2];
    // One after the other first, which gives the results to compare with.
    for (int i = 0; i < 2; ++i) rounds(i, alone[i]);
    // The thread would copy its arguments, so the vector has to go in by std::ref. Each thread
    // writes to its own element of `together`, and join() comes before anyone reads them.
    std::thread other(rounds, 0, std::ref(together[0]));
    rounds(1, together[1]);
    other.join();
    for (int i = 0; i < 2; ++i) {
        // Without this, two failures would compare as equal, since both leave an empty vector.
        EXPECT_FALSE(alone[i].empty());
        EXPECT_EQ(alone[i], together[i]);
    }
}

TEST(GpuNets, KeepToTheRowsOfEveryCallersBuffer) {
    // Once with four axes and once with a fifth of extent 2, as the two layouts have different
    // steps to keep to.
    check_caller_buffers(kRunnerOpenCl, {2, 3, 4, 5, 1}, kPlanar, for_gpu(kFlatBuffers));
    check_caller_buffers(kRunnerOpenCl, {2, 3, 4, 5, 2}, kPlanar5D, for_gpu(kDeepBuffers));
}

// The way to find the layer that goes wrong.
TEST(GpuNets, ShowTheirTensorsInTextFiles) {
    namespace fs = std::filesystem;
    // The process number keeps test runs that go on at the same time out of each other's folders.
    const fs::path folder = fs::temp_directory_path() / ("nyxe_tensor_dump" + std::to_string(getpid()));
    fs::create_directory(folder);
    int files = 0;
    const auto dumped = [&](LoadedNet& net, const KelN_Tensor& tensor) {
        const fs::path before = fs::current_path();
        // The dump writes below the current folder, so the test moves there and back again. This
        // changes the whole process, and no other thread may depend on the folder meanwhile.
        fs::current_path(folder);
        qubo_ocl_dump(*net.get(), tensor, "of/a layer");
        fs::current_path(before);
        // Files are numbered in the order of the dumps, and a slash in the layer's name becomes an
        // underscore: the first is "0_of_a layer.data". `files` counts along, so the test depends
        // on no dump having been made earlier in the process.
        std::ifstream in(folder / "qubo_ocl_dump" / (std::to_string(files++) + "_of_a layer.data"));
        std::vector<float> numbers;
        // Stops at the first thing that is no number. A file that is not there gives an empty
        // vector, and the comparison fails.
        for (float number; in >> number;) numbers.push_back(number);
        return numbers;
    };
    std::vector<float> weights(8 * 3 * 9);
    for (std::size_t i = 0; i < weights.size(); ++i) weights[i] = static_cast<float>(i % 7) - 3;
    for (const bool images : {false, true})
        for (const bool half : {false, true}) {
            // Must be set before the net is created, and be gone again for the rounds that use
            // buffers.
            images ? setenv("NYXE_TENSOR_IMAGES", "1", 1) : unsetenv("NYXE_TENSOR_IMAGES");
            LoadedNet net(small_net(half));
            ASSERT_EQ(net.create(), kNetOk);
            Feed run;
            ASSERT_EQ(run(net), kNetOk);
            // The weights must come out in the order they were given, however the GPU stores them.
            EXPECT_EQ(dumped(net, LayerCall{*net.get(), net->element(net->middle, 0)}.constant(0)), weights);
            KelN_Tensor* output = nullptr;
            qubo_get_output_tensor(net.get(), 0, &output);
            EXPECT_EQ(dumped(net, *output), run.output);
        }
    unsetenv("NYXE_TENSOR_IMAGES");
    fs::remove_all(folder);
}

TEST(GpuNets, KeepTheWorkGroupsThatWereFastest) {
    const Model model = small_net();
    Feed run;
    {
        LoadedNet net(model);
        ASSERT_EQ(net.create(), kNetOk);
        ASSERT_EQ(run(net), kNetOk);
    }
    const std::vector<float> expected = run.output;
    // Taken after a first net has come and gone, so anything that stays for the whole process is
    // already counted.
    const int before = opencl_probe::objects();
    // Asks for the groups of one layer at a fixed size of work. `measured` tells sizes found by
    // tuning from those chosen by rule.
    const auto size_of_groups = [](LoadedNet& net, std::uint32_t layer) {
        return local_size(LayerCall{*net.get(), net->element(net->middle, layer)}, {64, 64, 64});
    };
    for (const bool in_long : {false, true}) {
        const Model own = in_long ? in_long_form(model) : model;
        LoadedNet net(own);
        ASSERT_EQ(net.create(), kNetOk);
        EXPECT_FALSE(size_of_groups(net, 0).measured);
        ASSERT_EQ(qubo_ocl_tune(*net.get()), kNetOk);
        // The failures come after a tuning that worked. They must be reported, and the sizes read
        // below must still be the measured ones.
        for (const int call : {5, 50, 100, 200}) { // of the driver, whose device is lost then
            opencl_probe::fail_call(call, true);
            EXPECT_NE(qubo_ocl_tune(*net.get()), kNetOk);
            opencl_probe::fail_call(0);
        }
        const ocl::WorkSize chosen = size_of_groups(net, 0);
        EXPECT_TRUE(chosen.measured && size_of_groups(net, 1).measured);
        EXPECT_EQ(run(net), kNetOk);
        EXPECT_EQ(run.output, expected);

        // The address is taken before release() and read after it, while `net` is still in scope.
        // The tuned sizes lie in the net's own image, so copying those bytes is how a caller would
        // store them.
        const auto* image = reinterpret_cast<const std::uint8_t*>(net.get());
        ASSERT_EQ(net.release(), kNetOk);
        LoadedNet stored(Model{{image, image + own.image.size()}, own.weights});
        ASSERT_EQ(stored.create(), kNetOk);
        const ocl::WorkSize kept = size_of_groups(stored, 0);
        // The stored net was never tuned itself, so what it knows must come from the copied image.
        EXPECT_TRUE(kept.measured && kept.x == chosen.x && kept.y == chosen.y && kept.z == chosen.z);
        EXPECT_EQ(run(stored), kNetOk);
        EXPECT_EQ(run.output, expected);
    }
    EXPECT_EQ(opencl_probe::objects(), before);
}

TEST(GpuNets, RunOnlyWhatTheSelectedOutputsNeed) {
    // 24 and 96 elements. The tests below tell from the count alone which shape an output was made
    // with.
    const Shape small{1, 2, 3, 4, 1}, large{1, 2, 6, 8, 1};
    NetWriter writer(kRunnerOpenCl);
    const std::uint32_t from = writer.input({large});
    for (const KelN_OpType type : {KelN_OpType::ReLU, KelN_OpType::Sigmoid}) {
        const std::uint32_t to = writer.tensor();
        writer.layer(type, {&from, 1}, {&to, 1});
        writer.output(to);
    }
    LoadedNet net(writer.finish());
    ASSERT_EQ(net.create(), kNetOk);
    const std::vector<float> in(96, 2);
    std::vector<float> out[2];
    const auto run = [&](const Shape& shape) {
        qubo_set_input_shape5d(net.get(), 0, shape.data());
        qubo_set_input_data(net.get(), 0, in.data());
        for (std::uint32_t i = 0; i < 2; ++i) {
            out[i].assign(96, -1);
            qubo_set_output_data(net.get(), i, out[i].data());
        }
        EXPECT_EQ(qubo_net_run(net.get(), 0), kNetOk);
    };
    const auto written = [&](int i) {
        // Buffers start at -1, and both layers turn the input of 2 into something positive, so
        // this counts the elements that a run wrote.
        return std::count_if(out[i].begin(), out[i].end(), [](float v) { return v > 0; });
    };
    const auto select = [&](std::uint32_t output) {
        const std::uint32_t input = 0;
        EXPECT_EQ(net->runner->select_io(*net.get(), &input, 1, &output, 1), kNetOk);
    };
    // Only the Sigmoid runs, and the ReLU's buffer must stay untouched. This is also the run in
    // which the shape changes from large to small.
    select(1);
    run(small);
    EXPECT_EQ(written(0), 0);
    EXPECT_EQ(written(1), 24);
    // The ReLU did not run when the shape changed. It has to catch up now, or it would write 96
    // elements and not 24.
    select(0);
    run(small);
    EXPECT_EQ(written(0), 24) << "the shape changed while this output was not asked for";
    EXPECT_EQ(written(1), 0);
    // Brings both outputs back, and with the large shape each has to fill its buffer again.
    ASSERT_EQ(KelN_Net_ResetSelection(*net.get()), kNetOk);
    run(large);
    EXPECT_EQ(written(0), 96);
    EXPECT_EQ(written(1), 96);
}

TEST(GpuNets, ShareTheirTensorsWithTheCallersOwnWork) {
    LoadedNet net(small_net());
    ASSERT_EQ(net.create(), kNetOk);
    KelN_Tensor* tensor = nullptr;
    // An index past the last input must leave the pointer as null.
    qubo_get_input_tensor(net.get(), 1, &tensor);
    EXPECT_EQ(tensor, nullptr) << "there is one input";
    qubo_get_input_tensor(net.get(), 0, &tensor);
    ASSERT_NE(tensor, nullptr);
    EXPECT_EQ(tensor->shape[kH], kSide);
    // The tensor has its memory as soon as the net is created, before any run, so a caller can put
    // its own work in front.
    EXPECT_NE(tensor->bound, 0u);

    Feed run;
    ASSERT_EQ(run(net), kNetOk);
    const std::vector<float> expected = run.output;
    std::uint32_t argument[8] = {};
    // Wiped by hand, because the run below does not go through Feed. The buffers that the last
    // run(net) set are still in use.
    std::fill(run.output.begin(), run.output.end(), -1.0f);
    // The argument goes in as an address in a 64-bit number. With all words zero it must do the
    // same as passing 0.
    EXPECT_EQ(qubo_net_run(net.get(), reinterpret_cast<std::uint64_t>(argument)), kNetOk);
    EXPECT_EQ(run.output, expected);
    argument[6] = 1; // asks for what no net can do
    EXPECT_EQ(qubo_net_run(net.get(), reinterpret_cast<std::uint64_t>(argument)), kNetUnsupported);
}

} // namespace
} // namespace nyxe::engine::testing
