// The engine's core: images and their checks, allocators, create and release, what callers set.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numeric>

#include "engine/caller_buffers.h"
#include "engine/convolution_data.h"
#include "engine/core/grid.h"
#include "engine/core/memory.h"
#include "engine/core/net.h"

namespace nyxe::engine::testing {
namespace {

// Two convolutions after each other and one beside them: every kind of object that a model image has.
Model small_model(std::uint32_t height = 6, std::uint32_t width = 5) {
    NetWriter writer;
    const std::vector<float> weights(2 * 2 * 3 * 3, 0.25f);
    const std::vector<float> bias(2, 1.f);
    // Appends one convolution and returns its output tensor. Padding keeps height and width and
    // the channels stay 2, so the result can feed another convolution.
    const auto convolve = [&](std::uint32_t from) {
        const std::uint32_t to = writer.tensor();
        const std::uint32_t layer = writer.layer(KelN_OpType::Conv, {&from, 1}, {&to, 1});
        auto& conv = writer.parameters<KelN_ConvLayer>(layer);
        conv.channels = 2;
        conv.kernel_h = conv.kernel_w = 3;
        conv.pad_mode = kPadSame;
        conv.has_bias = 1;
        writer.constant(layer, {{2, 2, 3, 3, 1}}, weights.data());
        writer.constant(layer, {{2, 1, 1, 1, 1}}, bias.data());
        return to;
    };
    // Middle layer 0 feeds layers 1 and 2, which make outputs 0 and 1. The selection test relies
    // on this order.
    const std::uint32_t first = convolve(writer.input({{1, 2, height, width, 1}}));
    writer.output(convolve(first));
    writer.output(convolve(first));
    return writer.finish();
}

std::uint32_t create(Model& model, std::size_t image_size, std::size_t weights_size, void* workspace,
                     std::uint32_t workspace_size) {
    // Starts from a pointer that is neither null nor valid, so the check for null below shows that
    // create itself cleared it.
    KelN_Net* net = reinterpret_cast<KelN_Net*>(8); // must not stay
    const std::uint32_t result =
        qubo_create_net(&net, model.image.data(), static_cast<std::uint32_t>(image_size), model.weights.data(),
                        static_cast<std::uint32_t>(weights_size), workspace, workspace_size);
    if (result != kNetOk) {
        EXPECT_EQ(net, nullptr);
    } else {
        // Released at once, so that the next call can use the same workspace.
        EXPECT_EQ(qubo_net_destroy(net), kNetOk);
    }
    return result;
}

TEST(Core, ChecksWhatCreateIsGiven) {
    const Model model = small_model();
    // The 32 spare bytes cover up to 15 for rounding the address up, 1 for the shifted start and
    // 15 for the enlarged size, 31 in all.
    std::vector<std::uint8_t> memory(qubo_query_model(model.image.data(), kWorkspaceSize) + 32);
    // Adding 15 and clearing the low four bits gives the next multiple of 16: 0x1009 becomes
    // 0x1010.
    const auto aligned = reinterpret_cast<std::uint8_t*>(reinterpret_cast<std::uintptr_t>(memory.data() + 15) & ~15ull);
    const std::uint32_t needed = qubo_query_model(model.image.data(), kWorkspaceSize);
    // Changes a fresh copy each time, so that damage does not add up. Image and weights are sizes
    // to add to the true ones, and a negative less makes the workspace larger.
    const auto with = [&](auto change, int image = 0, int weights = 0, std::uint8_t* workspace = nullptr,
                          int less = 0) {
        Model copy = model;
        change(copy);
        return create(copy, copy.image.size() + image, copy.weights.size() + weights, workspace, needed - less);
    };
    const auto nothing = [](Model&) {};
    EXPECT_EQ(with(nothing, 0, 0, aligned), kNetOk);
    EXPECT_EQ(with(nothing, -1, 0, aligned), kNetTooSmall);
    EXPECT_EQ(with(nothing, 0, -1, aligned), kNetTooSmall);
    EXPECT_EQ(with(nothing, 0, 0, nullptr), kNetInvalid);
    // A short workspace is a mismatch, whereas a short image or short weights above are too small.
    EXPECT_EQ(with(nothing, 0, 0, aligned, 1), kNetMismatch);
    EXPECT_EQ(with(nothing, 0, 0, aligned + 1, 0), kNetMismatch) << "the way to the next multiple of 16 counts";
    // Starting one byte late costs 15 bytes up to the next multiple of 16, and 15 more bytes make
    // up for them.
    EXPECT_EQ(with(nothing, 0, 0, aligned + 1, -15), kNetOk);
    // The image is also one byte short, which alone gives kNetTooSmall as seen above.
    EXPECT_EQ(with([](Model& m) { m.weights[4] = 3; }, -1, 0, aligned), kNetMismatch) << "the version comes first";
    // The image's id no longer agrees with the one in the weights.
    EXPECT_EQ(with([](Model& m) { ++header(m).model_id; }, 0, 0, aligned), kNetMismatch);
    EXPECT_EQ(with([](Model& m) { header(m).runner_type = 5; }, 0, 0, aligned), kNetNoRunner);
}

TEST(Core, AnswersBeforeTheNetExists) {
    Model model = small_model();
    EXPECT_EQ(qubo_query_model(model.image.data(), kImageSize), model.image.size());
    EXPECT_EQ(qubo_query_model(model.image.data(), kWeightsSize), model.weights.size());
    EXPECT_EQ(qubo_query_model(model.image.data(), kRunnerType), kRunnerCpu);
    EXPECT_EQ(qubo_query_model(model.image.data(), kCapability1), 1u);
    // An unknown question is answered with 0, as is a null image.
    EXPECT_EQ(qubo_query_model(model.image.data(), 0x80000003), 0u);
    EXPECT_EQ(qubo_query_model(nullptr, kImageSize), 0u);
    std::uint8_t versions[16];
    EXPECT_EQ(qubo_check_model_weights(model.image.data(), model.weights.data(), versions), kNetOk);
    // The versions handed out are the 16 bytes at offset 16 of the image.
    EXPECT_EQ(std::memcmp(versions, model.image.data() + 16, sizeof versions), 0);
    ++model.weights[8];
    EXPECT_EQ(qubo_check_model_weights(model.image.data(), model.weights.data(), versions), kNetMismatch);

    // The options are used in place, so the bytes need the alignment of the struct.
    alignas(8) std::uint8_t block[64];
    auto* options = reinterpret_cast<KelN_Options*>(block);
    // 64 bytes are the least that is accepted; on success the caller's own pointer comes back.
    EXPECT_EQ(qubo_init_options(options, 63), nullptr);
    ASSERT_EQ(qubo_init_options(options, 64), options);
    EXPECT_EQ(options->mode, 2u);
    EXPECT_EQ(qubo_options_set_mask_bit(options, 255), kNetOk);
    // Bit 255 is bit 7 of byte 31. Bit 256 would lie behind the 32 bytes of the mask.
    EXPECT_EQ(options->mask[31], 0x80);
    EXPECT_EQ(qubo_options_set_mask_bit(options, 256), kNetInvalid);
}

// Runs the net as a careful caller does: its output buffers have the size that the net says.
std::uint32_t run(LoadedNet& net, const std::vector<float>& in, std::vector<std::vector<float>>& out) {
    // Damaged images may claim another number of inputs, while this function fills just one.
    if (net->inputs.count != 1) return kNetInvalid;
    const std::uint32_t shape[] = {1, 2, 6, 5, 1};
    qubo_set_input_shape5d(net.get(), 0, shape);
    qubo_set_input_data_type(net.get(), 0, kF32);
    qubo_set_input_layout(net.get(), 0, kPlanar);
    const std::uint32_t tight[] = {1, 1, 1, 1};
    qubo_set_input_shape4d(net.get(), 0, tight);
    qubo_set_input_data(net.get(), 0, in.data());
    out.assign(net->outputs.count, {});
    for (std::uint32_t i = 0; i < net->outputs.count; ++i) {
        // The outputs' shapes follow from the input's, so they have to be worked out before
        // io.shape is read. It stands in the loop because the setters below may mark the net as
        // changed again.
        if (const std::uint32_t result = KelN_Net_ReshapeIfDirty(*net.get()); result != kNetOk) return result;
        qubo_set_output_data_type(net.get(), i, kF32);
        qubo_set_output_layout(net.get(), i, kPlanar);
        qubo_set_output_shape4d(net.get(), i, tight);
        const KelN_IOLayer& io = net->at<KelN_IOLayer>(net->element(net->outputs, i));
        // Starting from a size_t makes the product 64 bits wide, so that large extents do not wrap
        // to a small buffer.
        out[i].resize(std::accumulate(io.shape, io.shape + 5, std::size_t{1}, std::multiplies<>()));
        // Set after the resize, which may move the data. The outer vector no longer grows, so the
        // pointers hold until the run.
        qubo_set_output_data(net.get(), i, out[i].data());
    }
    return qubo_net_run(net.get(), 0);
}

// Puts ten wrong numbers into each 32-bit word of the image in turn, then creates and runs the
// net. The point is that nothing crashes or reads out of bounds; results are not compared.
TEST(Core, SurvivesAnyWrongNumberInAnImage) {
    const Model model = small_model();
    const std::vector<float> in(2 * 6 * 5, 1.f);
    std::vector<std::vector<float>> out;
    // Small numbers pass for counts and indices, while those near the top wrap when something is
    // added: 0xfffffff8 + 8 is 0.
    constexpr std::uint32_t kWrong[] = {0, 1, 2, 3, 160, 0x7fffffff, 0x80000002, 0x80000008, 0xffffffff, 0xfffffff8};
    int refused = 0;
    for (std::size_t place = 0; place + 4 <= model.image.size(); place += 4)
        for (const std::uint32_t wrong : kWrong) {
            Model damaged = model;
            std::memcpy(damaged.image.data() + place, &wrong, sizeof wrong);
            LoadedNet net(damaged);
            // A net that was not created is not run, as the second half is skipped.
            refused += net.create() != kNetOk || run(net, in, out) != kNetOk;
        }
    // Many changes do no harm, so there is only a lower bound, which shows that the checks were
    // reached at all.
    EXPECT_GT(refused, 1000);
}

TEST(Core, KeepsScratchMemoryApartFromTensors) {
    // Damages the plan inside the image before the net is loaded, and returns what create says.
    // The layer passed to damage is the model's only convolution.
    const auto created = [](std::uint32_t order, auto damage) {
        Model model = convolution_model(40, 8, order, std::vector<float>(8 * 4 * 9, 1e9f));
        KelN_Net& net = header(model);
        damage(LayerCall{net, net.element(net.middle, 0)}, net.at<KelN_MemPlanner>(net.planner));
        return LoadedNet(model).create();
    };
    // Blocks count from 1, so block - 1 indexes the table of starts. It returns a reference, which
    // lets the cases below overwrite the start.
    const auto start_of = [](const LayerCall& call, KelN_MemPlanner& plan, const KelN_Tensor& tensor) -> auto& {
        return (&call.net.at<std::uint32_t>(plan.starts.first))[tensor.block - 1];
    };
    const auto shared = [](const LayerCall& call) -> auto& {
        return call.net.at<KelN_Tensor>(extension(call.net)->scratch);
    };
    constexpr std::uint32_t kBlocks = 36;
    const auto nothing = [](const LayerCall&, KelN_MemPlanner&) {};
    // Both undamaged models have to pass, so that the refusals below come from the overlap.
    EXPECT_EQ(created(kPlanar, nothing), kNetOk);
    EXPECT_EQ(created(kBlocks, nothing), kNetOk);
    // The output over the layer's own scratch memory, which lies last, and over the scratch tensor.
    EXPECT_EQ(created(kPlanar,
                      [&](const LayerCall& call, KelN_MemPlanner& plan) {
                          // Moves the output to the end of the workspace, on a multiple of 16.
                          // With a workspace of 1000 and a capacity of 300 the offset is 688 and
                          // the start 696.
                          start_of(call, plan, call.output()) =
                              8 + (call.net.workspace_size - call.output().capacity) / 16 * 16;
                      }),
              kNetInvalid);
    EXPECT_EQ(created(kBlocks,
                      [&](const LayerCall& call, KelN_MemPlanner& plan) {
                          // Two tensors with the same start overlap from their first byte.
                          start_of(call, plan, call.output()) = start_of(call, plan, shared(call));
                      }),
              kNetInvalid);
    // The net's input as scratch tensor: it uses the caller's buffer.
    EXPECT_EQ(created(kBlocks,
                      [&](const LayerCall& call, KelN_MemPlanner&) {
                          // Gives the input the block and capacity of the real scratch tensor, so
                          // that neither of them is the reason for the refusal. The extension has
                          // to change last, because shared() reads it.
                          call.input().storage_kind = 1;
                          call.input().block = shared(call).block;
                          call.input().capacity = shared(call).capacity;
                          extension(call.net)->scratch = call.net.offset_of(&call.input());
                      }),
              kNetInvalid);
}

TEST(Core, PixelsOfInterleavedTensorsFollowEachOther) {
    KelN_Tensor tensor{};
    tensor.type = kU8;
    tensor.layout = kInterleaved;
    std::copy_n(Shape{1, 3, 2, 5, 1}.data(), 5, tensor.shape);
    tensor.alignment[kW] = 8;
    // The width of 5 is rounded up to 8 pixels of 3 channels, so rows are 24 apart and an image of
    // two rows takes 48. Channels are 1 apart and pixels 3.
    EXPECT_EQ(grid<std::uint8_t>(tensor).step, (Extents{48, 1, 48, 24, 3}));
}

TEST(Core, TakesNoAddressesFromFiles) {
    Model model = small_model();
    KelN_Net& stored = header(model);
    // Plants an address in the stored inputs and outputs, as a file could hold one.
    for_layers(stored, {&stored.inputs, &stored.outputs}, [](const LayerCall& call) -> std::uint32_t {
        call.layer<KelN_IOLayer>().data = reinterpret_cast<void*>(0x1000);
        return kNetOk;
    });
    LoadedNet net(model);
    ASSERT_EQ(net.create(), kNetOk);
    // No caller has set a buffer, so the run must refuse. Had the stored address survived, the run
    // would read from 0x1000.
    EXPECT_EQ(qubo_net_run(net.get(), 0), kNetInvalid);
}

TEST(Core, RunsAsOftenAsItIsCreated) {
    LoadedNet net(small_model());
    std::vector<float> in(2 * 6 * 5);
    // Different values at each place, so that mixed up pixels would show.
    std::iota(in.begin(), in.end(), 1.f);
    std::vector<std::vector<float>> first;
    std::vector<std::vector<float>> out;
    ASSERT_EQ(net.create(), kNetOk);
    ASSERT_EQ(run(net, in, first), kNetOk);
    // Release has to leave the image fit for another create, a hundred times over. Anything that
    // piles up or is left changed would show as a failure or as another output.
    for (int round = 0; round < 100; ++round) {
        ASSERT_EQ(net.release(), kNetOk);
        ASSERT_EQ(net.create(), kNetOk);
        ASSERT_EQ(run(net, in, out), kNetOk);
        ASSERT_EQ(out, first);
    }
}

TEST(Core, AllocatesItsWorkspaceWhenAsked) {
    const std::vector<float> in(2 * 6 * 5, 1.f);
    std::vector<float> out[2];
    for (const bool own : {false, true}) {
        Model model = small_model();
        // The vector may start anywhere, and 15 bytes are the most that rounding up to a multiple
        // of 16 can cost.
        std::vector<std::uint8_t> workspace(own ? 0 : header(model).workspace_size + 15);
        const auto size = [](const auto& bytes) { return static_cast<std::uint32_t>(bytes.size()); };
        for (int round = 0; round < 2; ++round) {
            KelN_Net* net = nullptr;
            ASSERT_EQ(own ? qubo_create_net_alloc(&net, model.image.data(), size(model.image), model.weights.data(),
                                                  size(model.weights), nullptr)
                          : qubo_create_net(&net, model.image.data(), size(model.image), model.weights.data(),
                                            size(model.weights), workspace.data(), size(workspace)),
                      kNetOk);
            // Cleared in each round, so that results of the former round cannot pass for new ones.
            out[own].assign(in.size(), 0);
            std::vector<float> other(in.size());
            qubo_set_input_data(net, 0, in.data());
            qubo_set_output_data(net, 0, out[own].data());
            // The second output needs a buffer for the run too, though only the first is compared.
            qubo_set_output_data(net, 1, other.data());
            EXPECT_EQ(qubo_net_run(net, 0), kNetOk);
            EXPECT_EQ(qubo_net_destroy(net), kNetOk);
        }
    }
    EXPECT_EQ(out[0], out[1]);
}

TEST(Core, TakesSmallerShapesAndRefusesLargerOnes) {
    // Planned for 12 x 9, but run() sets the input to 6 x 5, so it has to give what the net
    // planned for 6 x 5 gives.
    LoadedNet large(small_model(12, 9));
    LoadedNet fits(small_model(6, 5));
    ASSERT_EQ(large.create(), kNetOk);
    ASSERT_EQ(fits.create(), kNetOk);
    std::vector<float> in(2 * 6 * 5);
    std::iota(in.begin(), in.end(), 1.f);
    std::vector<std::vector<float>> expected;
    std::vector<std::vector<float>> out;
    ASSERT_EQ(run(fits, in, expected), kNetOk);
    ASSERT_EQ(run(large, in, out), kNetOk);
    EXPECT_EQ(out, expected);
    // 7 x 9 needs more room than was planned for 6 x 5.
    const std::uint32_t too_large[] = {1, 2, 7, 9, 1};
    qubo_set_input_shape5d(fits.get(), 0, too_large);
    EXPECT_EQ(qubo_net_run(fits.get(), 0), kNetTooSmall);
    // The product of these extents exceeds even 64 bits. It has to be refused as invalid, not wrap
    // to a size that seems to fit.
    const std::uint32_t beyond_counting[] = {0x7fffffff, 0x7fffffff, 6, 5, 1};
    qubo_set_input_shape5d(fits.get(), 0, beyond_counting);
    EXPECT_EQ(qubo_net_run(fits.get(), 0), kNetInvalid);
    // run() sets the fitting shape again, which has to be enough to recover from both refusals.
    ASSERT_EQ(run(fits, in, out), kNetOk) << "and goes on with the old shape";
    EXPECT_EQ(out, expected);
}

TEST(Core, KeepsToTheRowsOfEveryCallersBuffer) {
    check_caller_buffers(kRunnerCpu, {2, 3, 4, 5, 1}, kPlanar, kFlatBuffers);
    check_caller_buffers(kRunnerCpu, {2, 3, 4, 5, 2}, kPlanar5D, kDeepBuffers);
}

TEST(Core, MarksOnlyWhatChanged) {
    LoadedNet loaded(small_model());
    ASSERT_EQ(loaded.create(), kNetOk);
    KelN_Net& net = *loaded.get();
    const std::uint32_t input = KelN_Net_FindInput(net, 0);
    // There is only one input, and 0 means that none was found.
    ASSERT_EQ(KelN_Net_FindInput(net, 1), 0u);
    std::uint32_t shape[8];
    // The shape is 1, 2, 6, 5, 1. The last 1 is not counted, and a 0 is written behind the four
    // extents.
    EXPECT_EQ(KelN_Net_GetInputShape(net, input, shape, 8), 4u);
    EXPECT_EQ(shape[4], 0u);
    // Without a buffer the answer is the number of extents, and a buffer that is too short limits
    // it to what fits.
    EXPECT_EQ(KelN_Net_GetInputShape(net, input, nullptr, 0), 4u);
    EXPECT_EQ(KelN_Net_GetInputShape(net, input, shape, 2), 2u);

    // Clears the marks left by create, so that those seen below come from the calls here.
    net.flags &= ~7u;
    // A zero ends the list: 1 and 2 are what the input has already, and the nines behind the zero
    // must not count as a change.
    const std::uint32_t until_zero[] = {1, 2, 0, 9, 9};
    KelN_Net_SetShape5D(net, input, until_zero, kInputsChanged);
    EXPECT_EQ(net.flags & 7, 0u);
    // One channel instead of two is a real change, in spite of the same zero behind it.
    const std::uint32_t other[] = {1, 1, 0, 9, 9};
    KelN_Net_SetShape5D(net, input, other, kInputsChanged);
    EXPECT_EQ(net.flags & 7, kInputsChanged);
    // There is no output 7, and its scale is the neutral 1.
    EXPECT_EQ(net.runner->get_output_scale(net, 7), 1.f);
}

TEST(Core, RunsOnlyWhatTheSelectedOutputsNeed) {
    LoadedNet loaded(small_model());
    ASSERT_EQ(loaded.create(), kNetOk);
    KelN_Net& net = *loaded.get();
    const std::uint32_t first[] = {0};
    const std::uint32_t last[] = {1};
    const std::uint32_t beyond[] = {2};
    // Output 1 needs middle layers 0 and 2, so the selection holds two layers and skips layer 1.
    ASSERT_EQ(KelN_Net_SelectIO(net, first, 1, last, 1), kNetOk);
    const KelN_NetExtension& more = *extension(net);
    ASSERT_EQ(more.selected_middle.count, 2u);
    EXPECT_EQ(net.element(more.selected_middle, 1), net.element(net.middle, 2));
    // The net has outputs 0 and 1 only.
    EXPECT_EQ(KelN_Net_SelectIO(net, first, 1, beyond, 1), kNetInvalid);
    EXPECT_EQ(KelN_Net_SelectIO(net, first, 0, last, 1), kNetSelection) << "the output needs an input";
    EXPECT_EQ(more.selected_middle.count, 2u) << "a selection that fails leaves the former one";
    ASSERT_EQ(loaded.release(), kNetOk);
    ASSERT_EQ(loaded.create(), kNetOk) << "with what the selection took of the image";
    ASSERT_EQ(KelN_Net_ResetSelection(net), kNetOk);
    EXPECT_EQ(more.selected_middle.count, 0u);
    EXPECT_EQ(net.flags & kRunsSelection, 0u) << "or the next run would run nothing";
    // The same selection that succeeded above is refused once the level is 1.
    extension(net)->level = 1;
    EXPECT_EQ(KelN_Net_SelectIO(net, first, 1, last, 1), kNetUnsupported);
}

TEST(Core, SelectsAsOftenAsItIsAskedInNetsOfAnyLength) {
    for (const std::uint32_t layers : {74u, 160u, 1000u}) {
        NetWriter writer;
        std::uint32_t last = writer.input({{1, 1, 2, 2, 1}}), half = 0;
        for (std::uint32_t i = 0; i < layers; ++i) {
            const std::uint32_t next = writer.tensor();
            writer.layer(KelN_OpType::ReLU, {&last, 1}, {&next, 1});
            last = next;
            // Marks the tensor after half of the layers: for 74 layers that is the output of the
            // 37th.
            if (i + 1 == layers / 2) half = last;
        }
        writer.output(half);
        writer.output(last);
        LoadedNet loaded(writer.finish());
        ASSERT_EQ(loaded.create(), kNetOk);
        KelN_Net& net = *loaded.get();
        const std::uint32_t input = 0;
        // Selections replace each other without a reset between them. Room that a former one kept
        // would be missing later, so repeating shows whether it is given back.
        for (int round = 0; round < 5; ++round) {
            for (const std::uint32_t output : {0u, 1u}) {
                ASSERT_EQ(KelN_Net_SelectIO(net, &input, 1, &output, 1), kNetOk) << layers << ", round " << round;
                // The first output needs half of the chain and the second all of it, for example
                // 37 and 74 layers.
                EXPECT_EQ(extension(net)->selected_middle.count, output == 0 ? layers / 2 : layers);
            }
            ASSERT_EQ(KelN_Net_ResetSelection(net), kNetOk);
        }
    }
}

TEST(Core, GivesTheRoomOfItsObjectsBack) {
    LoadedNet loaded(small_model());
    ASSERT_EQ(loaded.create(), kNetOk);
    KelN_Net& net = *loaded.get();
    ASSERT_EQ(loaded.release(), kNetOk);
    // The table of free ranges lies at the image's end, 8 bytes for each range. Its own size is
    // added because joined ranges shrink the table, and that room becomes free as well.
    const auto free_bytes = [&] {
        const KelN_Range* ranges = &net.at<KelN_Range>(net.image_size - 8 * net.free_count);
        return std::accumulate(ranges, ranges + net.free_count, 8 * net.free_count,
                               [](std::uint32_t sum, const KelN_Range& range) { return sum + range.size; });
    };
    // Adds up what has to come back: tensors, layer objects and the tensors of their constants.
    // This has to happen before the objects are destroyed, while the lists can still be walked.
    std::uint32_t objects = net.tensors.count * std::uint32_t{sizeof(KelN_Tensor)};
    for_all_layers(net, [&](const LayerCall& call) -> std::uint32_t {
        objects += find_layer_class(call)->object_size + call.constants() * std::uint32_t{sizeof(KelN_Tensor)};
        return kNetOk;
    });
    const std::uint32_t before = free_bytes();
    KelN_Net_DestroyObjects(net);
    EXPECT_EQ(net.tensors.count + net.inputs.count + net.middle.count + net.outputs.count, 0u);
    // At least this much, since more than the objects counted here may become free.
    EXPECT_GE(free_bytes(), before + objects);
    EXPECT_LE(net.free_count, 4u) << "neighbours become one range";
}

TEST(Core, GivesSpaceInTheImageBackWhereItWas) {
    LoadedNet loaded(small_model());
    ASSERT_EQ(loaded.create(), kNetOk);
    KelN_Net& net = *loaded.get();
    // The table grows towards lower addresses, so the entry farthest from the image's end is the
    // last range, from which new pieces are cut. This returns a copy, which later calls do not
    // change.
    const auto frontier = [&] { return net.at<KelN_Range>(net.image_size - 8 * net.free_count); };
    const KelN_Range before = frontier();
    EXPECT_EQ(qubo_arena_alloc(net, before.size), 0u) << "the last range never becomes empty";
    const std::uint32_t a = qubo_arena_alloc(net, 1);
    const std::uint32_t b = qubo_arena_alloc(net, 40);
    const std::uint32_t c = qubo_arena_alloc(net, 16);
    // Sizes are rounded up to multiples of 8, so a single byte takes 8.
    EXPECT_EQ(b - a, 8u);
    qubo_arena_free(net, b, 40);
    // The freed piece lies between a and c, which are still in use, so it cannot join the last
    // range and becomes one of its own.
    EXPECT_EQ(net.free_count, 2u);
    EXPECT_EQ(qubo_arena_alloc(net, 40), b) << "an exact fit removes the range";
    EXPECT_EQ(net.free_count, 1u);
    // Freed with the middle piece last, so that b has to join the ranges on both of its sides.
    qubo_arena_free(net, a, 1);
    qubo_arena_free(net, c, 16);
    qubo_arena_free(net, b, 40);
    EXPECT_EQ(net.free_count, 1u);
    EXPECT_EQ(frontier().offset, before.offset);
    EXPECT_EQ(frontier().size, before.size);

    KelN_FreeList list{};
    ASSERT_TRUE(KelN_FreeList_Init(net, list, 8, 1000));
    std::uint32_t places[6];
    // Pieces of 5 take 8 each here as well, so six of them use 48 of the 1000.
    for (std::uint32_t& place : places) place = KelN_FreeList_Alloc(net, list, 5);
    EXPECT_EQ(places[1] - places[0], 8u);
    for (const int i : {0, 2, 4}) KelN_FreeList_Free(net, list, places[i], 5);
    // Three holes that do not touch, and the rest behind the last piece, make four ranges.
    EXPECT_EQ(list.capacity, 4u);
    // Piece 1 closes the gap between 0 and 2, piece 5 joins 4 to the rest, and piece 3 brings both
    // halves together.
    for (const int i : {1, 5, 3}) KelN_FreeList_Free(net, list, places[i], 5);
    ASSERT_EQ(list.count, 1u);
    EXPECT_EQ(net.at<KelN_Range>(list.ranges).size, 1000u);
    // Clearing returns the list's own table to the image, so the last range has its first size
    // again.
    KelN_FreeList_Clear(net, list);
    EXPECT_EQ(frontier().size, before.size);
}

TEST(Core, FindsClassesByIdAndIndex) {
    // Takes the word by value, because the search may overwrite it.
    const auto found = [](std::uint32_t word) {
        const ClassRecord record = qubo_find_class(word);
        return record.layer != nullptr || record.environment != nullptr || record.planner != nullptr;
    };
    EXPECT_TRUE(found(kIdBit | 1002));
    for (const std::uint32_t id : {0u, 846u, 1003u}) EXPECT_FALSE(found(kIdBit | id)) << id;
    // A search by id replaces the word with the class's index, here 107 with 25, so that later
    // searches can go by the index without the id bit.
    std::uint32_t word = kIdBit | 107;
    qubo_find_class(word);
    EXPECT_EQ(word, 25u);
    EXPECT_TRUE(found(25));
    EXPECT_FALSE(found(285));
    // No runner has the number 5, which is why create refused it above.
    EXPECT_EQ(qubo_find_runner(5), nullptr);
}

} // namespace
} // namespace nyxe::engine::testing
