// Nets on the signal processor: what callers set, bytes that become floats, failures and damaged replies.
#include "engine/dsp/dsp_net.h"

#include <cmath>

#include "api/heap_fault.h"
#include "engine/dsp/tensor_size.h"
#include "engine/foreign_image.h"

namespace nyxe::engine::testing {
namespace {

constexpr TensorForm kFloats{{1, 2, 3, 5, 1}};
// A byte b stands for 0.25 * (b - 100), so 100 is zero and the net raises smaller bytes to 100.
constexpr TensorForm kBytes{{2, 3, 5, 7, 1}, kU8, kPlanar, 0.25f, 100};

// Runs one byte net on both runners. The processor's bytes, widened by hand, are the reference for
// the floats that the signal processor's runner delivers.
TEST(Dsp, WidensBytesForCallersThatWantFloats) {
    LoadedNet here(positive_parts(kBytes)), there(for_dsp(positive_parts(kBytes)));
    ASSERT_EQ(here.create(), kNetOk);
    ASSERT_EQ(there.create(), kNetOk);
    // Rows of 7 stand in room for 8.
    constexpr std::size_t kSize = 2 * 3 * 5 * 8;
    std::vector<std::uint8_t> in(2 * 3 * 5 * 7), expected(kSize);
    for (std::size_t i = 0; i < in.size(); ++i) in[i] = static_cast<std::uint8_t>(i * 37);
    std::vector<float> out(kSize);
    // The first number rounds up the columns, so each output row has one element of padding. The
    // input stays packed at 7 per row.
    const std::uint32_t step[] = {8, 1, 1, 1};
    for (LoadedNet* net : {&here, &there}) {
        qubo_set_input_data(net->get(), 0, in.data());
        qubo_set_output_shape4d(net->get(), 0, step);
    }
    qubo_set_output_data(here.get(), 0, expected.data());
    qubo_set_output_data(there.get(), 0, out.data());
    qubo_set_output_data_type(there.get(), 0, kF32);
    ASSERT_EQ(qubo_net_run(here.get(), 0), kNetOk);
    ASSERT_EQ(qubo_net_run(there.get(), 0), kNetOk);
    EXPECT_EQ(there->runner->get_output_zero_point(*there.get(), 0), 100u);
    // Byte 148, for example, must come out as 37 - 25 = 12. Every eighth element is padding and is
    // not compared.
    for (std::size_t i = 0; i < kSize; ++i)
        ASSERT_TRUE(i % 8 == 7 || out[i] == 0.25f * static_cast<float>(expected[i]) - 25.f) << i;

    // Here the net's own tensors are floats and no output type is set, and the run is refused. The
    // buffers are two separate parts of one vector: 30 floats from 0 and 30 from 100.
    LoadedNet floats(for_dsp(positive_parts(kFloats)));
    ASSERT_EQ(floats.create(), kNetOk);
    qubo_set_input_data(floats.get(), 0, out.data());
    qubo_set_output_data(floats.get(), 0, out.data() + 100);
    EXPECT_EQ(qubo_net_run(floats.get(), 0), kNetUnsupported) << "only bytes can be widened";
}

TEST(Dsp, RunsImagesOfOtherWriters) {
    LoadedNet net(ForeignBytes::model(kRunnerDsp));
    ASSERT_EQ(net.create(), kNetOk);
    const std::vector<std::uint8_t> in = ForeignBytes::numbers(126);
    std::vector<std::uint8_t> out(in.size());
    qubo_set_input_data(net.get(), 0, in.data());
    qubo_set_output_data(net.get(), 0, out.data());
    ASSERT_EQ(qubo_net_run(net.get(), 0), kNetOk);
    EXPECT_EQ(out, ForeignBytes::expected());
}

TEST(Dsp, KeepsWhatCallersSet) {
    EXPECT_EQ(LoadedNet(positive_parts(kFloats)).create(), kNetOk);
    Model model = for_dsp(positive_parts(kFloats));
    KelN_Net* none = nullptr;
    // The workspace is larger than the model asks for, so its size is no reason for the refusal:
    // this runner does not take nets created in the caller's memory, and the pointer must stay
    // null.
    std::vector<std::uint8_t> workspace(qubo_query_model(model.image.data(), kWorkspaceSize) + 15);
    EXPECT_EQ(qubo_create_net(&none, model.image.data(), static_cast<std::uint32_t>(model.image.size()),
                              model.weights.data(), static_cast<std::uint32_t>(model.weights.size()), workspace.data(),
                              static_cast<std::uint32_t>(workspace.size())),
              kNetInvalid);
    EXPECT_EQ(none, nullptr);

    LoadedNet loaded(model);
    ASSERT_EQ(loaded.create(), kNetOk);
    KelN_Net& net = *loaded.get();
    const KelN_RunnerOps& runner = *net.runner;
    // Sizes are taken up to the first zero. The nines behind it are ignored, and the rows and
    // columns keep their 3 and 5.
    const std::uint32_t until_zero[] = {1, 1, 0, 9, 9};
    runner.set_input_shape5d(net, 0, until_zero);
    std::uint32_t shape[] = {7, 7, 7, 7, 7, 7};
    EXPECT_EQ(runner.get_input_shape(net, 0, shape, 6), 4u);
    // The sevens show what was written: four sizes, a zero behind them, and nothing in the sixth
    // place.
    EXPECT_EQ(std::vector<std::uint32_t>(shape, shape + 6), (std::vector<std::uint32_t>{1, 1, 3, 5, 0, 7}));
    // With room for two, two sizes are written and counted.
    EXPECT_EQ(runner.get_output_shape(net, 0, shape, 2), 2u);
    EXPECT_EQ(shape[1], 1u) << "the output follows the input";
    // There is no tensor 1. Asking for it gives no sizes, a scale of 1 and a zero point of 0
    // instead of a failure.
    EXPECT_EQ(runner.get_output_shape(net, 1, shape, 6), 0u);
    EXPECT_EQ(runner.get_output_scale(net, 1), 1.f);
    EXPECT_EQ(runner.get_input_zero_point(net, 1), 0u);
    EXPECT_EQ(qubo_net_run(&net, 0), kNetNotLoaded) << "without buffers";
    const std::uint64_t value = 1;
    EXPECT_EQ(runner.set_layer_param(net, 7, &value, 0x4f), kNetUnsupported) << "an unknown key, of 15 bytes";
}

TEST(Dsp, SurvivesAnyWrongNumberInAnImage) {
    const Model model = for_dsp(positive_parts(kBytes));
    const std::uint32_t one[] = {1, 1, 1, 1};
    int refused = 0;
    // Replaces one word of the image at a time, in a fresh copy, so damage never adds up. Creating
    // or running the net may fail with a code or succeed; neither may crash.
    for (std::size_t place = 0; place + 4 <= model.image.size(); place += 4)
        for (const std::uint32_t wrong : {0u, 1u, 3u, 160u, 0x7fffffffu, 0x80000008u, 0xffffffffu, 0xfffffff8u}) {
            Model damaged = model;
            std::memcpy(damaged.image.data() + place, &wrong, sizeof wrong);
            // Leaves out images that now name another runner, and those that want a workspace of
            // more than 1 MiB.
            if (qubo_query_model(damaged.image.data(), kRunnerType) != kRunnerDsp ||
                qubo_query_model(damaged.image.data(), kWorkspaceSize) > 1 << 20) // slow to allocate
                continue;
            LoadedNet net(damaged);
            if (net.create() != kNetOk) {
                ++refused;
                continue;
            }
            // Sets shapes, steps, types and layouts again, because the damaged word may have been
            // one of them. The net then has to work with what the buffers below really hold: 2 * 3
            // * 5 * 7 bytes each.
            qubo_set_input_shape5d(net.get(), 0, kBytes.shape.data());
            qubo_set_output_shape5d(net.get(), 0, kBytes.shape.data());
            for (const auto set : {qubo_set_input_shape4d, qubo_set_output_shape4d}) set(net.get(), 0, one);
            for (const auto set : {qubo_set_input_data_type, qubo_set_output_data_type}) set(net.get(), 0, kU8);
            for (const auto set : {qubo_set_input_layout, qubo_set_output_layout}) set(net.get(), 0, kPlanar);
            std::vector<std::uint8_t> in(2 * 3 * 5 * 7), out(in.size());
            qubo_set_input_data(net.get(), 0, in.data());
            qubo_set_output_data(net.get(), 0, out.data());
            refused += qubo_net_run(net.get(), 0) != kNetOk;
        }
    // Guards the test itself: if nearly every image were skipped or accepted, the loop would prove
    // little.
    EXPECT_GT(refused, 300);
}

// One way through the runner. Returns the codes of all steps.
std::vector<std::uint32_t> use(const Model& model) {
    std::vector<std::uint32_t> codes;
    // The copy lives until the function returns, so the image and weights outlast the net made
    // from them.
    Model copy = model;
    KelN_Net* net = nullptr;
    codes.push_back(qubo_create_net_alloc(&net, copy.image.data(), static_cast<std::uint32_t>(copy.image.size()),
                                          copy.weights.data(), static_cast<std::uint32_t>(copy.weights.size()),
                                          nullptr));
    EXPECT_EQ(net != nullptr, codes.back() == kNetOk);
    // A failed creation leaves a single code, which the callers can tell from a full pass of six.
    if (net == nullptr) return codes;
    // 120 lies above the zero point of 100, so the net must return its input unchanged.
    std::vector<std::uint8_t> in(2 * 3 * 5 * 7, 120), out(in.size());
    qubo_set_input_data(net, 0, in.data());
    qubo_set_output_data(net, 0, out.data());
    // The query returns a count, not a code. Four sizes count as success, so that a failure in
    // this call shows up in the list too.
    codes.push_back(net->runner->get_output_shape(*net, 0, nullptr, 0) == 4 ? kNetOk : kNetInvalid);
    // The second run shows that a net still works after a first run that failed.
    for (int run = 0; run < 2; ++run) codes.push_back(qubo_net_run(net, 0));
    if (codes.back() == kNetOk) {
        EXPECT_EQ(out, in);
    }
    codes.push_back(net->runner->bind_shared_record(*net, in.data(), in.size()));
    codes.push_back(qubo_net_destroy(net));
    return codes;
}

TEST(Dsp, EveryFailureGetsACodeAndLeavesNothing) {
    const Model model = for_dsp(positive_parts(kBytes));
    for (platform::Fault* fault : {&platform::remote_fault(), &platform::rpc_fault()}) {
        bool all_tried = false;
        // Lets the first call fail, then the second, and so on. When the fault is still pending
        // after a pass, there were fewer calls than that and every one has had its turn.
        for (int call = 1; !all_tried; ++call) {
            const long before = platform::live_dsp_nets();
            fault->arm(call);
            const std::vector<std::uint32_t> codes = use(model);
            // Has to be read before disarming, which would change the answer.
            all_tried = fault->pending();
            fault->arm(0);
            // A single fault must show up as exactly one bad code: never swallowed, and never
            // spreading to later steps. The last pass, where nothing fails, must have none.
            EXPECT_EQ(std::count(codes.begin(), codes.end(), kNetOk), codes.size() - !all_tried) << "call " << call;
            EXPECT_EQ(platform::live_rpc_blocks(), 0) << "call " << call;
            // One that the signal processor was not told to release stays there.
            const bool unreleased = codes.size() > 1 && codes.back() != kNetOk;
            EXPECT_EQ(platform::live_dsp_nets(), before + unreleased) << "call " << call;
        }
    }
}

TEST(Dsp, EveryAllocationThatFailsGetsACode) {
    const Model model = for_dsp(positive_parts(kBytes));
    // Compared with the count at the start instead of zero, since the test above can leave nets
    // behind.
    const long before = platform::live_dsp_nets();
    for (long n = 1, tried = 1; n <= tried; ++n) {
        // Made before the fault is armed, so that the allocations of create() are the ones that
        // count.
        LoadedNet net(model);
        test::arm_heap_fault(n);
        const std::uint32_t result = net.create();
        tried = test::heap_allocations();
        test::arm_heap_fault(0);
        EXPECT_EQ(result, n <= tried ? kNetTooSmall : kNetOk) << n;
    }
    EXPECT_EQ(platform::live_dsp_nets(), before);
}

// The caller asks for the shape of one output and gives it a buffer of that size. The reply may say anything.
TEST(Dsp, NoReplyLeadsOutOfTheCallersBuffers) {
    const Model model = for_dsp(positive_parts(kBytes, 1, 2));
    constexpr std::uint32_t kWrong[] = {0, 1, 6, 8, 0x14, 0x31, 4, 22, 0x7fffffff, 0x80000000, 0xffffffff};
    const std::vector<std::uint8_t> in(2 * 3 * 5 * 7, 120);
    int told = 0, refused = 0;
    // Three descriptors of 64 bytes, for the input and the two outputs, make 48 words. Each takes
    // every wrong value in turn, with a new net each time.
    for (std::size_t word = 0; word < 3 * 64 / 4; ++word)
        for (const std::uint32_t wrong : kWrong) {
            LoadedNet net(model);
            ASSERT_EQ(net.create(), kNetOk);
            std::vector<std::uint8_t> first, second(in.size());
            qubo_set_input_data(net.get(), 0, in.data());
            qubo_set_output_data(net.get(), 1, second.data());
            KelN_RemoteTensorDesc reply{};
            platform::watch_remote_calls([&](std::uint32_t call, RemoteBuffer* buffers) {
                // Other calls pass unchanged; just the reply that describes the shapes is damaged.
                if (call != 0x06020200) return;
                std::memcpy(static_cast<std::uint8_t*>(buffers[3].data) + 4 * word, &wrong, sizeof wrong);
                // Descriptor 0 is the input, so 1 is the first output, whose buffer the caller
                // sizes from this reply.
                reply = static_cast<const KelN_RemoteTensorDesc*>(buffers[3].data)[1];
            });
            std::uint32_t shape[6];
            const bool answered = net->runner->get_output_shape(*net.get(), 0, shape, 6) != 0;
            platform::watch_remote_calls({});
            told += answered;
            if (answered && tensor_bytes(reply) > 1 << 20) continue; // more than this caller has
            // After an accepted reply the buffer has exactly the size it described, and after a
            // refused one the original size. A run that trusted any other number would write past
            // the end.
            first.resize(answered ? tensor_bytes(reply) : in.size());
            qubo_set_output_data(net.get(), 0, first.data());
            const std::uint32_t result = qubo_net_run(net.get(), 0);
            refused += result != kNetOk;
            if (!answered) {
                EXPECT_EQ(result, kNetOk) << "what was there before still holds";
            }
        }
    // Both outcomes must be frequent, or the loop would not have tested accepted replies as well
    // as refused runs.
    EXPECT_GT(told, 100);
    EXPECT_GT(refused, 100);
}

// The quanta round up step by step, from the innermost size outwards. Planar with 8, 64 and 100: a
// row of 7 becomes 8, a plane of 40 becomes 64, and three planes of 192 become 200. A zero quantum
// or an unsupported layout gives 0.
TEST(Dsp, KnowsTheSizeOfEveryLayout) {
    struct Case {
        std::uint32_t layout, quanta[4];
        std::uint64_t elements;
    };
    // 2 batches of 3 channels, 5 rows, 7 columns and 2 planes of depth.
    for (const Case& each :
         {Case{kPlanar, {1, 1, 1, 1}, 105}, Case{kPlanar, {8, 64, 100, 1}, 200}, Case{kPlanar, {0, 1, 1, 1}, 0},
          Case{kInterleaved, {4, 32, 1, 1}, 160}, Case{kPlanar5D, {8, 1, 1, 1}, 240},
          Case{kInterleaved5D, {4, 32, 1, 9}, 324}, Case{kNv21, {1, 1, 1, 1}, 52}, Case{kNv12, {8, 1, 64, 1}, 64},
          Case{kI420, {1, 1, 1, 1}, 47}, Case{kYv12, {8, 1, 1, 1}, 72}, Case{kYuv422P, {1, 1, 1, 1}, 65},
          Case{22, {1, 1, 1, 1}, 105}, Case{21, {1, 1, 1, 1}, 0}, Case{47, {1, 1, 1, 1}, 0}}) {
        KelN_RemoteTensorDesc tensor{
            .dims = {2, 3, 5, 7, 2}, .type = kU16, .layout = each.layout, .scale = 1, .zero_point = 0};
        std::copy_n(each.quanta, 4, tensor.quanta);
        // Counts one batch. In I420 that is 35 for the full plane and two planes of 3 x 2, so 47.
        // In YV12 with 8, the rows of the small planes are rounded up as well: 40 + 2 * 8 * 2 =
        // 72.
        EXPECT_EQ(batch_elements(tensor), each.elements) << each.layout;
        // Apart from layout 22, the factors are two bytes per element and two batches, so 105
        // elements make 420 bytes.
        EXPECT_EQ(tensor_bytes(tensor), each.elements * 2 * (each.layout == 22 ? 128 : 2)) << each.layout;
    }
}

} // namespace
} // namespace nyxe::engine::testing
