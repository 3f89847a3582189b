// Transposed and cached convolutions and inner products as layers of a net, against sums in double precision or whole
// numbers.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "engine/convolution_data.h"
#include "engine/layers/convolution.h"
#include "engine/writer/weight_packing.h"

namespace nyxe::engine::testing {
namespace {

// Runs single layers and compares them with plain loops that need no knowledge of how the engine
// orders or packs its work. For transposed convolutions, a row of the case table fills the layer's
// parameters and also drives the loop that spreads inputs over the expected outputs. Cached
// convolutions are instead compared with the same layer on plain weights, and inner products with
// sums formed in the test. Floats may differ by 1e-4, while quantised bytes must match exactly, as
// both sides round by the same rule. Constants go in as weights, then bias, then slopes.
struct Up {
    std::uint32_t batch, groups, inputs, outputs, height, width, kernel_h, kernel_w, stride_h, stride_w, dilation;
    std::int32_t top, left, bottom, right;
    std::uint8_t extra_h, extra_w;
};

// The first row reads as two items of five 7 x 9 channels, spread to three channels by a 2 x 2
// kernel with stride 2. Other rows have strides wider than the kernel, so that some outputs hold
// nothing but the bias, or groups, uneven pads, dilation and extra rows and columns.
constexpr Up kUps[] = {
    {2, 1, 5, 3, 7, 9, 2, 2, 2, 2, 1, 0, 0, 0, 0, 0, 0},     {1, 1, 3, 4, 6, 21, 3, 3, 2, 2, 1, 0, 0, 1, 1, 0, 0},
    {1, 1, 4, 2, 9, 17, 3, 3, 1, 1, 1, 1, 1, 1, 1, 0, 0},    {1, 2, 4, 6, 5, 8, 4, 4, 1, 1, 1, 0, 2, 1, 0, 0, 0},
    {1, 1, 3, 5, 8, 10, 4, 4, 2, 2, 1, 1, 1, 1, 1, 0, 0},    {1, 1, 2, 3, 4, 5, 4, 4, 4, 4, 1, 0, 0, 0, 0, 0, 0},
    {1, 1, 2, 2, 3, 4, 8, 8, 8, 8, 1, 3, 2, 1, 0, 0, 0},     {1, 3, 3, 3, 6, 7, 5, 3, 3, 2, 2, 1, 2, 0, 1, 0, 0},
    {1, 1, 2, 2, 5, 6, 2, 1, 3, 3, 1, 0, 0, 0, 0, 0, 0},     {1, 1, 1, 1, 1, 1, 3, 3, 2, 2, 1, 0, 0, 0, 0, 0, 0},
    {1, 1, 3, 2, 5, 6, 3, 3, 2, 2, 1, 1, 1, 1, 1, 1, 1},     {1, 2, 2, 4, 5, 5, 2, 2, 2, 2, 1, 4, 3, 2, 2, 0, 0},
    {1, 1, 16, 12, 20, 33, 2, 2, 2, 2, 1, 0, 0, 0, 0, 0, 0}, {1, 1, 2, 2, 5, 6, 3, 3, 4, 4, 3, 1, 0, 0, 0, 3, 2},
};

// Batch, input channels, height and width are not set here, because they belong to the input
// tensor. The bias is switched on, so whoever calls this has to add a bias constant after the
// weights.
void set(KelN_DeConvLayer& conv, const Up& c) {
    conv.groups = c.groups;
    conv.channels = c.outputs;
    conv.kernel_h = c.kernel_h;
    conv.kernel_w = c.kernel_w;
    conv.stride_h = c.stride_h;
    conv.stride_w = c.stride_w;
    conv.dilation_h = conv.dilation_w = c.dilation;
    conv.pad_top = c.top;
    conv.pad_left = c.left;
    conv.pad_bottom = c.bottom;
    conv.pad_right = c.right;
    conv.extra_h = c.extra_h;
    conv.extra_w = c.extra_w;
    conv.has_bias = 1;
}

// Adds every input value, times its weights, to the outputs that it reaches.
template <class Sum, class In, class Weight>
std::vector<Sum> scatter(const Up& c, const Shape& out, In in, Weight weight) {
    // The sums start at zero, which is the right answer for outputs that no input reaches.
    std::vector<Sum> sums(count(out));
    const std::uint32_t inputs = c.inputs / c.groups, outputs = c.outputs / c.groups;
    for (std::uint32_t n = 0; n < c.batch; ++n)
        for (std::uint32_t i = 0; i < c.inputs; ++i)
            for (std::uint32_t o = 0; o < outputs; ++o)
                for (std::uint32_t y = 0; y < c.height; ++y)
                    for (std::uint32_t x = 0; x < c.width; ++x)
                        for (std::uint32_t a = 0; a < c.kernel_h; ++a)
                            for (std::uint32_t b = 0; b < c.kernel_w; ++b) {
                                // Must be signed: with y = 0, a = 0 and a top pad of 1 the row is
                                // -1, which unsigned arithmetic would turn into a huge number.
                                const std::int64_t row = std::int64_t{y} * c.stride_h + a * c.dilation - c.top;
                                const std::int64_t column = std::int64_t{x} * c.stride_w + b * c.dilation - c.left;
                                // Pads of a transposed convolution cut the output's edges off, so
                                // what lands there is dropped. The test also keeps the index below
                                // within the sums.
                                if (row < 0 || column < 0 || row >= out[kH] || column >= out[kW]) continue;
                                // Inputs reach only the outputs of their own group. With 4 inputs
                                // and 6 outputs in 2 groups, input 3 belongs to group 1, and its o
                                // = 1 is channel 3 / 2 * 3 + 1 = 4.
                                const std::uint32_t channel = i / inputs * outputs + o;
                                const std::size_t at =
                                    ((std::size_t{n} * c.outputs + channel) * out[kH] + std::size_t(row)) * out[kW] +
                                    std::size_t(column);
                                // Weights are ordered by output channel, then by input within the
                                // group, then by kernel row and column, hence i % inputs instead
                                // of i.
                                sums[at] += Sum(in(((std::size_t{n} * c.inputs + i) * c.height + y) * c.width + x)) *
                                            Sum(weight(((std::size_t{channel} * inputs + i % inputs) * c.kernel_h + a) *
                                                           c.kernel_w +
                                                       b));
                            }
    return sums;
}

// Each case runs three times: with constant float weights, with the same weights as a second
// input, and with bytes. The shape of the first output serves the byte sums too.
TEST(Deconvolution, SpreadsFloatsAndBytes) {
    for (const Up& c : kUps) {
        // The distance from the table's start is the case's index, which works only because c is a
        // reference into the table.
        SCOPED_TRACE(std::to_string(&c - kUps));
        // A plane is the values of one kernel, and kernels counts the pairs of an output and an
        // input that share a group.
        const std::size_t plane = std::size_t{c.kernel_h} * c.kernel_w,
                          kernels = std::size_t{c.outputs} * c.inputs / c.groups;
        const Values<float> in({c.batch, c.inputs, c.height, c.width}, wave), bias({c.outputs}, wave);
        const Values<float> weights({c.outputs, c.inputs / c.groups, c.kernel_h, c.kernel_w}, wave);
        OneLayer layer(KelN_OpType::DeConv);
        set(layer.parameters<KelN_DeConvLayer>(), c);
        const Values<float> out = layer.input(in).constant(weights).constant(bias).run();
        const auto sums = scatter<double>(
            c, out.shape, [&](auto i) { return in.data[i]; }, [&](auto i) { return weights.data[i]; });
        // Dividing an index by the pixels of a plane and taking the rest by the number of outputs
        // gives its channel, whatever the batch. In the first case, plane 4 is channel 1 of the
        // second item.
        const std::size_t pixels = std::size_t{out.shape[kH]} * out.shape[kW];
        for (std::size_t i = 0; i < sums.size(); ++i)
            ASSERT_NEAR(out.data[i], sums[i] + bias.data[i / pixels % c.outputs], 1e-4) << "at " << i;

        // The same weights as a second input, which has inputs before outputs.
        Values<float> turned({c.inputs, c.outputs / c.groups, c.kernel_h, c.kernel_w}, wave);
        const std::size_t inputs = c.inputs / c.groups, outputs = c.outputs / c.groups;
        for (std::size_t k = 0; k < kernels; ++k) {
            // Takes kernel k apart in the order of outputs first. With 4 inputs and 6 outputs in 2
            // groups, k = 9 is output 4 and input 1 of group 1; it moves to place (1 * 2 + 1) * 3
            // + 1 = 10.
            const std::size_t o = k / inputs, i = k % inputs, group = o / outputs;
            std::copy_n(&weights.data[k * plane], plane,
                        &turned.data[((group * inputs + i) * outputs + o % outputs) * plane]);
        }
        OneLayer dynamic(KelN_OpType::DeConv);
        set(dynamic.parameters<KelN_DeConvLayer>(), c);
        const Values<float> same = dynamic.input(in).input(turned).constant(weights).constant(bias).run();
        // Compared without a tolerance: where the weights come from must not change a single bit.
        EXPECT_EQ(same.data, out.data);

        const Values<std::uint8_t> bytes({c.batch, c.inputs, c.height, c.width}, hash);
        const Values<std::uint8_t> byte_weights({c.outputs, c.inputs / c.groups, c.kernel_h, c.kernel_w}, hash);
        // The bias is added before scaling, so it counts in units of the products. At a factor of
        // 5 / 1024, a step of 700 moves the output by about 3.4 from channel to channel.
        const Values<std::int32_t> byte_bias({c.outputs}, [](std::size_t i) { return 700 * i; });
        OneLayer quantised(KelN_OpType::DeConv, {with_zero(kOutputZero)});
        auto& conv = quantised.parameters<KelN_DeConvLayer>();
        set(conv, c);
        // Together with the shift this is the factor 5 / 1024, and the same two numbers go to
        // scaled() below.
        conv.multiplier = 5 << 20;
        conv.shift = 30;
        const auto small = quantised.input(bytes, with_zero(kInputZero))
                               .constant(byte_weights, with_zero(kWeightZero))
                               .constant(byte_bias)
                               .run<std::uint8_t>();
        // The zero points come off before multiplying, so the reference works on the numbers that
        // the bytes stand for. Sums are 64 bits wide and cannot overflow here.
        const auto whole = scatter<std::int64_t>(
            c, out.shape, [&](auto i) { return bytes.data[i] - kInputZero; },
            [&](auto i) { return byte_weights.data[i] - kWeightZero; });
        for (std::size_t i = 0; i < whole.size(); ++i)
            ASSERT_EQ(small.data[i], scaled(whole[i] + byte_bias.data[i / pixels % c.outputs], 5 << 20, 30))
                << "at " << i;
    }
}

TEST(Deconvolution, RefusesWhatDoesNotFit) {
    // Builds the first case in full and then lets spoil change one thing, so that a refusal can be
    // traced to that change.
    const auto code = [](auto spoil) {
        OneLayer layer(KelN_OpType::DeConv);
        set(layer.parameters<KelN_DeConvLayer>(), kUps[0]);
        // Three outputs, five inputs and a 2 x 2 kernel, as kUps[0] says; both have to change
        // together.
        Values<float> weights({3, 5, 2, 2}, wave);
        spoil(layer.parameters<KelN_DeConvLayer>(), weights);
        return layer.input(Values<float>({2, 5, 7, 9}, wave))
            .constant(weights)
            .constant(Values<float>({3}, wave))
            .run_code();
    };
    // The unspoilt layer has to pass first, or the refusals below would prove nothing.
    EXPECT_EQ(code([](auto&, auto&) {}), kNetOk);
    EXPECT_EQ(code([](auto& conv, auto&) { conv.groups = 0; }), kNetInvalid);
    // Two groups divide neither the five inputs nor the three outputs.
    EXPECT_EQ(code([](auto& conv, auto&) { conv.groups = 2; }), kNetInvalid);
    EXPECT_EQ(code([](auto& conv, auto&) { conv.activation[0] = 4; }), kNetInvalid);
    // Has 30 weights where the layer needs 3 * 5 * 2 * 2 = 60.
    EXPECT_EQ(code([](auto&, auto& weights) { weights = Values<float>({3, 5, 2, 1}, wave); }), kNetInvalid);
}

// Kernel, stride and pad hold for both directions. There is no batch, as the test gives each case
// two items.
struct Cached {
    KelN_WeightOrder order;
    std::uint32_t groups, inputs, outputs, height, width, kernel, stride;
    std::int32_t pad;
};

// Runs the same layer twice, with weights in plain order and with weights packed beforehand in the
// case's order. The plain run is the reference, first for floats and then for bytes.
TEST(CachedConvolution, AgreesWithPlainWeights) {
    // The orders go with certain kernels: kPointBlocks with 1 x 1, the others with 3 x 3, and
    // kStrideTwoBlocks with stride 2. Channel counts such as 5, 7 and 11 leave blocks partly
    // filled, and 3 x 3 images without a pad give a single output pixel.
    const Cached cases[] = {
        {kPointBlocks, 1, 5, 7, 9, 13, 1, 1, 0},
        {kPointBlocks, 1, 6, 4, 5, 5, 1, 1, 1},
        {kBlocks, 1, 3, 7, 11, 23, 3, 1, 1},
        {kBlocks, 1, 4, 6, 7, 5, 3, 1, 0},
        {kBlocks, 1, 2, 1, 4, 30, 3, 1, 3},
        {kStrideTwoBlocks, 1, 3, 6, 13, 55, 3, 2, 1},
        {kStrideTwoBlocks, 1, 5, 11, 8, 8, 3, 2, 0},
        {kTransformedBlocks, 1, 5, 7, 9, 13, 3, 1, 1},
        {kTransformedBlocks, 1, 4, 8, 32, 70, 3, 1, 1},
        {kTransformedBlocks, 1, 3, 2, 3, 3, 3, 1, 0},
        {kTransformedBlocks, 1, 33, 9, 17, 96, 3, 1, 2},
        {kTransformedBlocks, 1, 257, 258, 5, 6, 3, 1, 1}, // enough channels for it to pay for bytes
    };
    for (const Cached& c : cases) {
        SCOPED_TRACE(std::to_string(&c - cases));
        const auto taps = c.kernel * c.kernel;
        const WeightShape shape{1, int(c.outputs), int(c.inputs), int(taps)};
        // Shared by the float and the byte layers. The multiplier and the shift matter to the
        // bytes.
        const auto set = [&](KelN_ConvLayer& conv) {
            conv.channels = c.outputs;
            conv.kernel_h = conv.kernel_w = c.kernel;
            conv.stride_h = conv.stride_w = c.stride;
            conv.pad_top = conv.pad_left = conv.pad_bottom = conv.pad_right = c.pad;
            conv.has_bias = 1;
            // Sums grow with the number of inputs, so the factor shrinks with it: 15 / 1024 in
            // all, which for 5 inputs is about 0.0029.
            conv.multiplier = (15 << 21) / static_cast<int>(c.inputs); // so that few outputs are 0 or 255
            conv.shift = 31;
        };
        // Only the layout differs from the default form; it is what tells the layer how the
        // constant is ordered.
        TensorForm stored;
        stored.layout = c.order;
        const Values<float> in({2, c.inputs, c.height, c.width}, wave), bias({c.outputs}, wave),
            slopes({c.outputs}, wave);
        const Values<float> weights({c.outputs, c.inputs, c.kernel, c.kernel}, wave);
        const auto packed = pack_weights(c.order, shape, weights.data.data());
        // PReLU makes the layer take a third constant, one slope for each output channel. Packed
        // weights go in as a flat row of numbers, so the kernel's size has to come from the
        // layer's parameters.
        const auto run = [&](bool plain) {
            OneLayer layer(KelN_OpType::Conv);
            set(layer.parameters<KelN_ConvLayer>());
            layer.parameters<KelN_ConvLayer>().activation = kPReluActivation;
            layer.input(in);
            if (plain)
                layer.constant(weights);
            else
                layer.constant(Values<float>({std::uint32_t(packed.size())}, packed), stored);
            return layer.constant(bias).constant(slopes).run();
        };
        const Values<float> plain = run(true), cached = run(false);
        // The loop below indexes both results by the plain one's size, so a difference in shape
        // has to end the test here.
        ASSERT_EQ(cached.shape, plain.shape);
        // Only transformed weights add up in another order, which tells that they were used. With many channels the
        // writer transforms plain ones too.
        EXPECT_EQ(cached.data == plain.data, c.order != kTransformedBlocks || std::min(c.inputs, c.outputs) >= 32);
        // Transforming the weights changes how rounding errors add up, so equal bits cannot be
        // asked of all orders.
        for (std::size_t i = 0; i < plain.data.size(); ++i) ASSERT_NEAR(cached.data[i], plain.data[i], 1e-4);

        const Values<std::uint8_t> bytes({2, c.inputs, c.height, c.width}, hash);
        const Values<std::uint8_t> byte_weights({c.outputs, c.inputs, c.kernel, c.kernel}, hash);
        const Values<std::int32_t> byte_bias({c.outputs}, [](std::size_t i) { return 700 * i; });
        const auto run_bytes = [&](bool is_plain) {
            OneLayer layer(KelN_OpType::Conv, {with_zero(kOutputZero)});
            auto& conv = layer.parameters<KelN_ConvLayer>();
            set(conv);
            // Padding has to count as the number zero, which is byte 37 in this input. With 0 as
            // border each padded pixel would add -37 times its weight.
            const std::uint32_t border = kInputZero;
            std::memcpy(&conv.border_value, &border, sizeof border);
            layer.input(bytes, with_zero(kInputZero));
            TensorForm form = with_zero(kWeightZero);
            if (is_plain) {
                layer.constant(byte_weights, form);
            } else if (form.layout = c.order; c.order == kTransformedBlocks) {
                // Takes the zero point off while transforming. Weights then range from -120 to
                // 135, which no longer fits 8 bits, so the constant is made of 16-bit words.
                const auto words = transform_weights(shape, byte_weights.data.data(), kWeightZero);
                form.zero_point = 0; // nobody has to say it: the numbers stand without
                layer.constant(Values<std::uint16_t>({std::uint32_t(words.size())}, {words.begin(), words.end()}),
                               form);
            } else {
                // These weights stay bytes, so the form keeps the zero point of 120 for the layer
                // to take off.
                const auto small = pack_weights(c.order, shape, byte_weights.data.data(), kWeightZero);
                layer.constant(Values<std::uint8_t>({std::uint32_t(small.size())}, small), form);
            }
            return layer.constant(byte_bias).run<std::uint8_t>();
        };
        // Exact even for transformed weights: on whole numbers the detour has to lose nothing.
        EXPECT_EQ(run_bytes(false).data, run_bytes(true).data);
    }
}

// Packed weights suit one kernel and stride, and a layer with others must refuse them instead of
// reading them in the wrong order.
TEST(CachedConvolution, RefusesOrdersOfOtherKernels) {
    const auto code = [](std::uint32_t order, std::uint32_t stride) {
        TensorForm stored;
        stored.layout = order;
        OneLayer layer(KelN_OpType::Conv);
        auto& conv = layer.parameters<KelN_ConvLayer>();
        conv.channels = 4;
        conv.kernel_h = conv.kernel_w = 3;
        conv.stride_h = conv.stride_w = stride;
        // Four inputs and four outputs of 3 x 3 need 144 plain weights. The 256 given here pass
        // for all three orders that fit, so the refusals below are not about the size.
        return layer.input(Values<float>({1, 4, 9, 9}, wave))
            .constant(Values<float>({16 * 16}, wave), stored)
            .run_code();
    };
    EXPECT_EQ(code(kBlocks, 1), kNetOk);
    EXPECT_EQ(code(kStrideTwoBlocks, 2), kNetOk);
    EXPECT_EQ(code(kTransformedBlocks, 1), kNetOk);
    // The same two orders with their strides exchanged, then the order for 1 x 1 kernels on a 3 x
    // 3 kernel.
    EXPECT_EQ(code(kBlocks, 2), kNetUnsupported);
    EXPECT_EQ(code(kStrideTwoBlocks, 1), kNetUnsupported);
    EXPECT_EQ(code(kPointBlocks, 1), kNetUnsupported);
}

TEST(CachedConvolution, StaysInTheMemoryOfItsScratchTensor) {
    // The weights are 16 numbers for each of the 4 x 4 kernels, already in transformed order.
    Model model = convolution_model(9, 4, kTransformedBlocks, std::vector<float>(16 * 16, 1));
    // The tensor keeps its shape, but has only 16 bytes, which are the workspace's last.
    KelN_Net& net = header(model);
    // Has to come before the start is set, which is counted from the enlarged size.
    net.workspace_size += 16;
    KelN_Tensor& scratch = net.at<KelN_Tensor>(extension(net)->scratch);
    // Blocks count from 1, hence the - 1 in the index. A start is 8 more than the offset in the
    // workspace, so the last 16 bytes of a workspace of 1016 start at 1008.
    const KelN_OffsetList& starts = net.at<KelN_MemPlanner>(net.planner).starts;
    (&net.at<std::uint32_t>(starts.first))[scratch.block - 1] = 8 + net.workspace_size - 16;
    scratch.capacity = 16;

    LoadedNet loaded(model);
    // Creating succeeds with so small a tensor; it is the run that has to notice that its scratch
    // data does not fit.
    ASSERT_EQ(loaded.create(), kNetOk);
    const std::vector<float> in(4 * 81, 1);
    // Without pads a 3 x 3 kernel shrinks the 9 x 9 input to 7 x 7, which is 49 pixels for each of
    // four channels.
    std::vector<float> out(4 * 49);
    qubo_set_input_data(loaded.get(), 0, in.data());
    qubo_set_output_data(loaded.get(), 0, out.data());
    EXPECT_EQ(qubo_net_run(loaded.get(), 0), kNetUnsupported);
}

// Covers both forms of the product: each item flattened to one vector, or each row of the input as
// a vector of its own.
TEST(InnerProduct, MultipliesItemsAndRows) {
    struct Case {
        std::uint32_t batch, channels, height, width, outputs, out_height, out_width;
        bool rows;
    };
    const Case cases[] = {{1, 512, 1, 1, 10, 1, 1, false}, {3, 7, 3, 5, 9, 1, 1, false}, {19, 33, 1, 1, 6, 1, 1, false},
                          {2, 3, 5, 6, 2, 3, 2, false},    {2, 1, 3, 5, 0, 0, 4, true},  {1, 3, 4, 21, 0, 0, 7, true}};
    for (const Case& c : cases) {
        SCOPED_TRACE(std::to_string(&c - cases));
        // Length is how many inputs go into one sum, and sums is how many results a vector gives.
        // The case of 3 x 5 x 6 items has length 90 and 2 * 3 * 2 = 12 sums; the one with rows of
        // 5 has length 5 and 4 sums.
        const std::uint32_t length = c.rows ? c.width : c.channels * c.height * c.width;
        const std::uint32_t sums = c.rows ? c.out_width : c.outputs * c.out_height * c.out_width;
        const auto set = [&](KelN_InnerProductLayer& layer) {
            layer.channels = c.outputs;
            layer.height = c.out_height;
            layer.width = c.out_width;
            layer.row_width = c.out_width;
            // A row_input of 0 stands for whole items, any other value for the length of a row.
            layer.row_input = c.rows ? c.width : 0;
            layer.has_bias = 1;
        };
        const Values<float> in({c.batch, c.channels, c.height, c.width}, wave), weights({sums, length}, wave),
            bias({sums}, wave);
        OneLayer layer(KelN_OpType::InnerProduct);
        set(layer.parameters<KelN_InnerProductLayer>());
        layer.parameters<KelN_InnerProductLayer>().activation = kReluActivation;
        const auto out = layer.input(in).constant(weights).constant(bias).run();
        const Values<std::uint8_t> bytes({c.batch, c.channels, c.height, c.width}, hash),
            byte_weights({sums, length}, hash);
        const Values<std::int32_t> byte_bias({sums}, [](std::size_t i) { return 300 * i; });
        OneLayer quantised(KelN_OpType::InnerProduct, {with_zero(kOutputZero)});
        auto& parameters = quantised.parameters<KelN_InnerProductLayer>();
        set(parameters);
        // The factor is 3 / 2048, and scaled() gets the same numbers at the end.
        parameters.multiplier = 3 << 20;
        parameters.shift = 31;
        const auto small = quantised.input(bytes, with_zero(kInputZero))
                               .constant(byte_weights, with_zero(kWeightZero))
                               .constant(byte_bias)
                               .run<std::uint8_t>();
        // One group of sums for each input vector. For two items of three rows that is 30 / 5 * 4
        // = 24 values.
        ASSERT_EQ(out.data.size(), in.data.size() / length * sums);
        for (std::size_t i = 0; i < out.data.size(); ++i) {
            // i / sums picks the input vector and i % sums the row of weights. With 4 sums of
            // length 5, i = 9 multiplies inputs 10 to 14 by weights 5 to 9.
            double sum = bias.data[i % sums];
            std::int64_t whole = byte_bias.data[i % sums];
            for (std::size_t k = 0; k < length; ++k) {
                sum += double(in.data[i / sums * length + k]) * weights.data[i % sums * length + k];
                whole += (bytes.data[i / sums * length + k] - kInputZero) *
                         (byte_weights.data[i % sums * length + k] - kWeightZero);
            }
            // The maximum is the ReLU that was set on the float layer; the byte layer has none.
            ASSERT_NEAR(out.data[i], std::max(0.0, sum), 1e-4);
            ASSERT_EQ(small.data[i], scaled(whole, 3 << 20, 31));
        }
    }
}

// Nothing but the number of weights tells that they are for single rows.
TEST(InnerProduct, MultipliesRowsWhoseWeightsAreFewEnough) {
    // Twenty weights are 4 x 5, enough for rows of 5. Whole items of 15 values with 1 * 3 * 4
    // outputs would need 180.
    const Values<float> in({2, 1, 3, 5}, wave), weights({4, 5}, wave);
    const auto product = [&](std::uint32_t row_input) {
        OneLayer layer(KelN_OpType::InnerProduct);
        auto& parameters = layer.input(in).constant(weights).parameters<KelN_InnerProductLayer>();
        parameters.channels = 1;
        parameters.height = 3;
        parameters.width = parameters.row_width = 4;
        parameters.row_input = row_input;
        return layer.run();
    };
    // With row_input 0 the layer has to find out by itself, and must then agree with the layer
    // that was told 5.
    const auto shown = product(0);
    EXPECT_EQ(shown.shape, (Shape{2, 1, 3, 4, 1}));
    EXPECT_EQ(shown.data, product(5).data);
}

} // namespace
} // namespace nyxe::engine::testing
