// Convolutions of three dimensions as layers of a net.
#include <gtest/gtest.h>

#include "engine/convolution_data.h"
#include "engine/layers/convolution.h"
#include "engine/writer/weight_packing.h"

namespace nyxe::engine::testing {
namespace {

// Runs three-dimensional convolutions as nets of one layer and compares each output element with a
// plain sum over the taps of its kernel. A row of the table gives the geometry, the border and the
// weight orders to try. For each order the same weights are packed and run twice, first with
// floats and then with bytes, and both runs share the function that sets the geometry and the one
// that sums. The remaining tests cover refused orders and a very deep kernel.
struct Solid {
    std::uint32_t groups, inputs, outputs, depth, height, width, kernel_d, kernel_h, kernel_w, stride, dilation;
    std::int32_t pad;
    std::uint32_t border; // as these layers number it
    std::vector<KelN_WeightOrder> orders;
};

constexpr auto kPlanarWeights = static_cast<KelN_WeightOrder>(kPlanar); // the writer chooses an order

// Gives the index a border element is copied from, or -1 where the border has a fixed value. With
// a size of 5, border 2 mirrors without the edge, -1 to 1 and 5 to 3, and border 3 repeats it, -1
// to 0 and 5 to 4. It mirrors once, so the padding must stay smaller than the size.
int outside(int index, int size, std::uint32_t border) {
    if (index >= 0 && index < size) return index;
    if (border == 0) return -1;
    if (border == 1) return std::clamp(index, 0, size - 1);
    const int edge = border == 3;
    return index < 0 ? -index - edge : 2 * size - 2 + edge - index;
}

TEST(Convolution3D, AgreesInEveryOrder) {
    // The numbers follow the fields of Solid. Transformed blocks and the plain order stand only in
    // rows with a 3 x 3 x 3 kernel and a stride of 1; RefusesOrdersThatDoNotServe shows the plain
    // order turned down at a stride of 2.
    const Solid solids[] = {
        {1, 3, 6, 5, 7, 11, 3, 3, 3, 1, 1, 1, 0, {kPlainOrder3D, kBlocks3D, kMatrixBlocks3D, kTransformedBlocks3D}},
        {1, 4, 5, 6, 8, 9, 3, 3, 3, 2, 1, 1, 0, {kBlocks3D, kMatrixBlocks3D}},
        {1, 2, 3, 5, 6, 20, 2, 2, 2, 1, 2, 0, 0, {kBlocks3D, kMatrixBlocks3D}},
        {5, 5, 5, 4, 6, 10, 3, 3, 3, 1, 1, 1, 0, {kBlocks3D}},
        {2, 6, 10, 4, 6, 10, 1, 3, 2, 1, 1, 1, 0, {kBlocks3D}},
        {1, 3, 4, 4, 5, 6, 3, 3, 3, 1, 1, 1, 1, {kPlainOrder3D, kTransformedBlocks3D}},
        {1, 3, 4, 4, 5, 6, 3, 3, 3, 1, 1, 1, 2, {kPlainOrder3D}},
        {1, 3, 4, 4, 5, 6, 3, 3, 3, 1, 1, 1, 3, {kMatrixBlocks3D}},
        {1, 5, 6, 3, 9, 8, 3, 3, 3, 1, 1, 1, 2, {kPlanarWeights}},
        {1, 98, 97, 3, 2, 3, 3, 3, 3, 1, 1, 1, 0, {kTransformedBlocks3D}}, // enough channels for it to pay for bytes
    };
    for (const Solid& c : solids) {
        const std::uint32_t taps = c.kernel_d * c.kernel_h * c.kernel_w, inputs = c.inputs / c.groups;
        const WeightShape shape{int(c.groups), int(c.outputs / c.groups), int(inputs), int(taps)};
        // The shape names depth last, although in memory depth lies outside height and width. The
        // index arithmetic in the sum below follows the memory.
        const Values<float> in({2, c.inputs, c.height, c.width, c.depth}, wave), bias({c.outputs}, wave);
        const Values<float> weights({c.outputs * inputs * taps}, wave);
        const Values<std::uint8_t> bytes({2, c.inputs, c.height, c.width, c.depth}, hash),
            byte_weights({c.outputs * inputs * taps}, hash);
        const auto set = [&](KelN_Conv3DLayer& conv) {
            conv.groups = c.groups;
            conv.channels = c.outputs;
            conv.kernel_d = c.kernel_d;
            conv.kernel_h = c.kernel_h;
            conv.kernel_w = c.kernel_w;
            conv.stride_d = conv.stride_h = conv.stride_w = c.stride;
            conv.dilation_d = conv.dilation_h = conv.dilation_w = c.dilation;
            conv.pad_top = conv.pad_left = conv.pad_front = conv.pad_bottom = conv.pad_right = conv.pad_back = c.pad;
            conv.border_type = c.border;
            conv.has_bias = 1;
        };
        // Sums over the taps of one output. Elements stand as N, C, D, H, W.
        const auto sum = [&](auto zero, std::size_t at, const Shape& out, auto value) {
            // Takes the position apart from the inside out: width, height, depth, then channel and
            // picture.
            const auto x = int(at % out[kW]), y = int(at / out[kW] % out[kH]),
                       z = int(at / out[kW] / out[kH] % out[kD]);
            const std::size_t o = at / out[kW] / out[kH] / out[kD] % c.outputs,
                              n = at / out[kW] / out[kH] / out[kD] / c.outputs;
            auto total = zero;
            for (std::uint32_t i = 0; i < inputs; ++i)
                for (std::uint32_t t = 0; t < taps; ++t) {
                    // A tap counts width first, then height, then depth. In a 3 x 3 x 3 kernel,
                    // tap 14 has depth 14 / 3 / 3 = 1, height 14 / 3 % 3 = 1 and width 14 % 3 = 2.
                    const int d = outside(z * int(c.stride) + int(t / c.kernel_w / c.kernel_h * c.dilation) - c.pad,
                                          int(c.depth), c.border);
                    const int h = outside(y * int(c.stride) + int(t / c.kernel_w % c.kernel_h * c.dilation) - c.pad,
                                          int(c.height), c.border);
                    const int w =
                        outside(x * int(c.stride) + int(t % c.kernel_w * c.dilation) - c.pad, int(c.width), c.border);
                    // An output reads just the inputs of its own group. With 2 groups, 6 inputs
                    // and 10 outputs, output 7 is in group 7 / 5 = 1 and reads channels 3 to 5.
                    const std::size_t channel = o / (c.outputs / c.groups) * inputs + i;
                    const bool border = d < 0 || h < 0 || w < 0;
                    // SIZE_MAX marks a tap on the fixed border, since floats and bytes put
                    // different values there.
                    total += value(
                        border ? SIZE_MAX
                               : (((n * c.inputs + channel) * c.depth + std::size_t(d)) * c.height + std::size_t(h)) *
                                         c.width +
                                     std::size_t(w),
                        (o * inputs + i) * taps + t);
                }
            return total;
        };
        for (const KelN_WeightOrder order : c.orders) {
            SCOPED_TRACE(std::to_string(&c - solids) + ", order " + std::to_string(order));
            TensorForm solid, stored;
            solid.layout = kPlanar5D;
            stored.layout = order;
            const std::vector<float> packed = pack_weights(order, shape, weights.data.data());
            OneLayer layer(KelN_OpType::Conv3D, {solid});
            set(layer.parameters<KelN_Conv3DLayer>());
            // A border that is not zero shows whether its taps are counted at all; it matters only
            // for border type 0. The activation is why the expected value below is never less than
            // 0.
            layer.parameters<KelN_Conv3DLayer>().border_value = 0.5f;
            layer.parameters<KelN_Conv3DLayer>().activation = kReluActivation;
            const Values<float> out = layer.input(in, solid)
                                          .constant(Values<float>({std::uint32_t(packed.size())}, packed), stored)
                                          .constant(bias)
                                          .run();
            const std::size_t volume = std::size_t{out.shape[kH]} * out.shape[kW] * out.shape[kD];
            for (std::size_t i = 0; i < out.data.size(); ++i) {
                const double expected = sum(double{}, i, out.shape, [&](std::size_t at, std::size_t w) {
                    return (at == SIZE_MAX ? 0.5 : double(in.data[at])) * weights.data[w];
                });
                ASSERT_NEAR(out.data[i], std::max(0.0, expected + bias.data[i / volume % c.outputs]),
                            1e-4 + 1e-7 * inputs * taps)
                    << "at " << i;
            }

            TensorForm byte_solid = with_zero(kInputZero), byte_out = with_zero(kOutputZero),
                       byte_stored = with_zero(kWeightZero);
            byte_solid.layout = byte_out.layout = kPlanar5D;
            byte_stored.layout = order;
            OneLayer quantised(KelN_OpType::Conv3D, {byte_out});
            auto& conv = quantised.parameters<KelN_Conv3DLayer>();
            set(conv);
            const std::uint32_t border = 200;
            // In a net of bytes the float field carries the bits of an integer. An assignment
            // would turn 200 into 200.0f, which has other bits.
            std::memcpy(&conv.border_value, &border, sizeof border);
            // Shrinks as more inputs are summed. For 3 inputs it is 2 to the power of 22, which
            // with the shift of 31 scales by 1 / 512.
            const int multiplier = (3 << 22) / static_cast<int>(c.inputs); // so that few outputs are 0 or 255
            conv.multiplier = multiplier;
            conv.shift = 31;
            quantised.input(bytes, byte_solid);
            const bool transformed = order == kTransformedBlocks3D;
            if (transformed) {
                // Transformed weights are words with their zero point already taken off, while the
                // other orders keep bytes and kWeightZero.
                byte_stored.type = kU16;
                byte_stored.zero_point = 0; // nobody has to say it: the numbers stand without
                const auto words = transform_weights(shape, byte_weights.data.data(), kWeightZero);
                quantised.constant(Values<std::uint16_t>({std::uint32_t(words.size())}, {words.begin(), words.end()}),
                                   byte_stored);
            } else {
                const auto small = pack_weights(order, shape, byte_weights.data.data(), kWeightZero);
                quantised.constant(Values<std::uint8_t>({std::uint32_t(small.size())}, small), byte_stored);
            }
            const Values<std::int32_t> byte_bias({c.outputs}, [](std::size_t i) { return 900 * i; });
            const auto small = quantised.constant(byte_bias).run<std::uint8_t>();
            for (std::size_t i = 0; i < small.data.size(); ++i) {
                // Only transformed weights go with the plain bias.
                const std::int64_t total = sum(std::int64_t{}, i, out.shape, [&](std::size_t at, std::size_t w) {
                    const int value = at == SIZE_MAX ? int(border) : bytes.data[at];
                    return std::int64_t{value - (transformed ? kInputZero : 0)} * (byte_weights.data[w] - kWeightZero);
                });
                ASSERT_EQ(small.data[i], scaled(total + byte_bias.data[i / volume % c.outputs], multiplier, 31))
                    << "at " << i;
            }
        }
    }
}

TEST(Convolution3D, RefusesOrdersThatDoNotServe) {
    const auto code = [](std::uint32_t order, std::uint32_t stride) {
        TensorForm solid, stored;
        solid.layout = kPlanar5D;
        stored.layout = order;
        OneLayer layer(KelN_OpType::Conv3D, {solid});
        auto& conv = layer.parameters<KelN_Conv3DLayer>();
        conv.channels = 2;
        conv.kernel_d = conv.kernel_h = conv.kernel_w = 3;
        conv.dilation_d = 1;
        conv.stride_d = conv.stride_h = conv.stride_w = stride;
        return layer.input(Values<float>({1, 2, 7, 7, 7}, wave), solid)
            .constant(Values<float>({4 * 2 * 27}, wave), stored)
            .run_code();
    };
    // There are two ways to refuse: a known order that does not suit the stride is invalid, while
    // order 21 keeps the net from loading.
    EXPECT_EQ(code(kPlainOrder3D, 1), kNetOk);
    EXPECT_EQ(code(kPlainOrder3D, 2), kNetInvalid);
    EXPECT_EQ(code(21, 1), kNetNotLoaded);
}

TEST(Convolution3D, KernelsMayBeDeep) {
    const TensorForm solid{.layout = kPlanar5D}, stored{.layout = kMatrixBlocks3D};
    OneLayer layer(KelN_OpType::Conv3D, {solid});
    auto& conv = layer.parameters<KelN_Conv3DLayer>();
    conv.channels = conv.kernel_h = conv.kernel_w = 1;
    conv.kernel_d = 90;
    conv.stride_d = conv.stride_h = conv.stride_w = conv.dilation_d = conv.dilation_h = conv.dilation_w = 1;
    // The input counts up from 0 to 91 and one weight in four is 1, so an output adds 90
    // neighbours: 0 + ... + 89 = 4005. One step further each of them is 1 larger, which adds 90.
    const auto out = layer.input(Values<float>({1, 1, 1, 1, 92}, [](std::size_t i) { return i; }), solid)
                         .constant(Values<float>({360}, [](std::size_t i) { return i % 4 == 0; }), stored)
                         .run();
    EXPECT_EQ(out.data, (std::vector<float>{4005, 4095, 4185}));
}

} // namespace
} // namespace nyxe::engine::testing
