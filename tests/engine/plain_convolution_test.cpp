// Convolution layers against sums written out here.
#include <gtest/gtest.h>

#include <bit>
#include <cmath>

#include "android/android_test.h"
#include "engine/convolution_data.h"

namespace nyxe::engine::testing {
namespace {

// `groups` has to divide both `inputs` and `outputs`, because the index arithmetic below uses
// whole quotients. The pads are signed, as they are in the layer, where a negative one cuts rows
// off.
struct Case {
    const char* name;
    std::uint32_t batch, inputs, height, width, outputs, groups;
    std::uint32_t kernel_h, kernel_w, stride_h, stride_w, dilation_h, dilation_w;
    std::int32_t top, left, bottom, right;
};

// The pads stand last, as top, left, bottom, right. In the uneven case 11 rows and 3 below make
// 14, and a kernel of 2 at stride 2 gives (14 - 2) / 2 + 1 = 7 rows. In the dilated case 3 taps at
// distance 3 span 7 rows.
constexpr Case kCases[] = {
    {"3x3 with pads", 2, 3, 10, 13, 5, 1, 3, 3, 1, 1, 1, 1, 1, 1, 1, 1},
    {"uneven kernel, stride and pads", 1, 4, 11, 9, 6, 2, 2, 4, 2, 3, 1, 1, 0, 2, 3, 1},
    {"dilated", 1, 2, 13, 15, 3, 1, 3, 2, 1, 2, 3, 5, 2, 0, 1, 4},
    {"depthwise", 2, 5, 7, 18, 5, 5, 5, 5, 1, 1, 1, 1, 2, 2, 2, 2},
    {"one point", 1, 50, 1, 1, 10, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0},
};

// Leaves activation and border as they are, for the tests to choose. It always asks for a bias, so
// each caller has to supply one.
void set(KelN_ConvLayer& conv, const Case& c) {
    conv.groups = c.groups;
    conv.channels = c.outputs;
    conv.kernel_h = c.kernel_h;
    conv.kernel_w = c.kernel_w;
    conv.stride_h = c.stride_h;
    conv.stride_w = c.stride_w;
    conv.dilation_h = c.dilation_h;
    conv.dilation_w = c.dilation_w;
    conv.pad_top = c.top;
    conv.pad_left = c.left;
    conv.pad_bottom = c.bottom;
    conv.pad_right = c.right;
    conv.has_bias = 1;
}

// Calls `add(weight index, row, column, channel)` for every tap of an output; rows and columns may lie outside.
template <class Add> void for_taps(const Case& c, std::size_t o, std::size_t y, std::size_t x, Add add) {
    const std::size_t inputs = c.inputs / c.groups;
    // An output sees only the inputs of its own group. With 4 inputs, 6 outputs and 2 groups,
    // output 4 is in group 4 / 3 = 1 and reads channels 2 and 3.
    const std::size_t first = o / (c.outputs / c.groups) * inputs;
    std::size_t weight = o * inputs * c.kernel_h * c.kernel_w;
    // The loops follow the weights' order in memory, so `weight` just counts up. Positions become
    // signed before the pad is taken off: with a top pad of 1, the first tap of row 0 lies at -1.
    for (std::size_t i = 0; i < inputs; ++i)
        for (std::uint32_t a = 0; a < c.kernel_h; ++a)
            for (std::uint32_t b = 0; b < c.kernel_w; ++b)
                add(weight++, static_cast<int>(y * c.stride_h + a * c.dilation_h) - c.top,
                    static_cast<int>(x * c.stride_w + b * c.dilation_w) - c.left, first + i);
}

// Does no range check, and a negative row or column would turn into a huge index, so callers test
// or fold the position first.
template <class T> std::size_t place(const Values<T>& of, std::size_t n, std::size_t c, std::size_t y, std::size_t x) {
    return ((n * of.shape[kC] + c) * of.shape[kH] + y) * of.shape[kW] + x;
}

TEST(Convolution, SumsFloats) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        // Differs from zero so that a tap in the padding changes the sum, and a kernel that
        // skipped it would be noticed.
        constexpr float kBorder = -1.5f;
        const Values<float> in({c.batch, c.inputs, c.height, c.width}, wave);
        const Values<float> weights({c.outputs, c.inputs / c.groups, c.kernel_h, c.kernel_w}, wave);
        const Values<float> bias({c.outputs}, wave);
        OneLayer layer(KelN_OpType::Conv);
        set(layer.parameters<KelN_ConvLayer>(), c);
        layer.parameters<KelN_ConvLayer>().activation = kReluActivation;
        layer.parameters<KelN_ConvLayer>().border_value = kBorder;
        const Values<float> out = layer.input(in).constant(weights).constant(bias).run();
        ASSERT_EQ(out.shape[kC], c.outputs);
        for (std::size_t n = 0; n < c.batch; ++n)
            for (std::size_t o = 0; o < c.outputs; ++o)
                for (std::size_t y = 0; y < out.shape[kH]; ++y)
                    for (std::size_t x = 0; x < out.shape[kW]; ++x) {
                        // Adds in double, so that the tolerance is left for the layer's own
                        // rounding. The activation is applied afterwards, as the maximum with 0.
                        double sum = bias.data[o];
                        for_taps(c, o, y, x, [&](std::size_t weight, int row, int column, std::size_t channel) {
                            const bool inside = row >= 0 && column >= 0 && row < int(c.height) && column < int(c.width);
                            sum += double(weights.data[weight]) *
                                   (inside ? in.data[place(in, n, channel, row, column)] : kBorder);
                        });
                        ASSERT_NEAR(out.data[place(out, n, o, y, x)], std::max(0., sum), 1e-4);
                    }

        // The same weights as a second input: a row of numbers for each output. The bias then stands alone.
        OneLayer by_input(KelN_OpType::Conv);
        by_input.parameters<KelN_ConvLayer>() = layer.parameters<KelN_ConvLayer>();
        // Has as many numbers as `weights`, in the same order; just the shape differs. The outputs
        // must therefore be equal, not merely near.
        const Values<float> rows({c.outputs, 1, c.inputs / c.groups, c.kernel_h * c.kernel_w}, weights.data);
        EXPECT_EQ(by_input.input(in).input(rows).constant(bias).run().data, out.data);
    }
}

TEST(Convolution, SumsBytesByChannelWithEveryBorder) {
    for (const Case& c : kCases)
        for (const std::uint32_t border : {kBorderConstant, kBorderReflect, kBorderSymmetric, kBorderReplicate}) {
            SCOPED_TRACE(std::string(c.name) + ", border " + std::to_string(border));
            const Values<std::uint8_t> in({c.batch, c.inputs, c.height, c.width}, hash);
            const Values<std::uint8_t> weights({c.outputs, c.inputs / c.groups, c.kernel_h, c.kernel_w}, hash);
            const Values<std::int32_t> bias({c.outputs}, [](std::size_t i) { return 900 * i; });
            TensorForm weight_form;
            weight_form.zero_point = 120;
            TensorForm output{{1, 1, 1, 1, 1}, kU8};
            output.zero_point = 100;
            OneLayer layer(KelN_OpType::Conv, {output});
            auto& conv = layer.parameters<KelN_ConvLayer>();
            set(conv, c);
            conv.border_type = border;
            // The field is a float, so the integer's bits are copied into it; an assignment would
            // convert the number.
            const std::uint32_t fill = 7; // as the input's zero point, which common kernels take instead
            std::memcpy(&conv.border_value, &fill, sizeof fill);
            // Together with the shift this scales by 3 * 2^20 / 2^30 = 3 / 1024, the factor used
            // for `real` below.
            conv.multiplier = 3 << 20;
            conv.shift = 30;
            TensorForm input_form;
            input_form.zero_point = static_cast<std::int32_t>(fill);
            const auto out =
                layer.input(in, input_form).constant(weights, weight_form).constant(bias).run<std::uint8_t>();
            // With 10 rows, index -1 becomes 17 of a period of 18 under reflect, hence row 1, and
            // 19 of 20 under symmetric, hence row 0. The early return also keeps reflect from
            // dividing by a period of 0 when the size is 1. Adding the period makes the remainder
            // of a negative index positive.
            const auto outside = [&](int index, int size) { // as numpy's pad does it
                const int period = border == kBorderReflect ? 2 * size - 2 : 2 * size;
                if (border == kBorderReplicate || size == 1) return std::clamp(index, 0, size - 1);
                index = (index % period + period) % period;
                return index < size ? index : (border == kBorderReflect ? period : period - 1) - index;
            };
            // Compares just the last batch, which a layer that stopped after the first of two
            // would get wrong.
            for (std::size_t o = 0; o < c.outputs; ++o)
                for (std::size_t y = 0; y < out.shape[kH]; ++y)
                    for (std::size_t x = 0; x < out.shape[kW]; ++x) {
                        std::int64_t sum = bias.data[o];
                        for_taps(c, o, y, x, [&](std::size_t weight, int row, int column, std::size_t channel) {
                            const bool inside = row >= 0 && column >= 0 && row < int(c.height) && column < int(c.width);
                            const int value = inside || border != kBorderConstant
                                                  ? in.data[place(in, c.batch - 1, channel, outside(row, int(c.height)),
                                                                  outside(column, int(c.width)))]
                                                  : int(fill);
                            // Takes off only the weights' zero point; the input's stays in the
                            // sum, and the expected result includes it.
                            sum += value * (weights.data[weight] - 120);
                        });
                        // Halves round upwards: a sum of 512 is 1.5 and gives 102, while -512 is
                        // -1.5 and gives 99.
                        const double real = std::floor(double(sum) * 3 / 1024 + 0.5) + 100;
                        ASSERT_EQ(out.data[place(out, c.batch - 1, o, y, x)], std::clamp(real, 0., 255.));
                    }
        }
}

// Sums have a fixed order and fixed roundings, whatever vectors the processor has.
TEST(Convolution, GivesTheSameBitsOnEveryProcessor) {
    // Makes numbers from -1 to about 1.18 with integer steps, one division and one subtraction,
    // without library functions whose last bits may differ between platforms.
    const auto number = [](std::size_t i) { return static_cast<float>(i * 2654435761u >> 8 & 0xffff) / 3e4f - 1; };
    std::uint64_t bits = 0xcbf29ce484222325;
    for (const Case& c : kCases) {
        OneLayer layer(KelN_OpType::Conv);
        set(layer.parameters<KelN_ConvLayer>(), c);
        const Values<float> out =
            layer.input(Values<float>({c.batch, c.inputs, c.height, c.width}, number))
                .constant(Values<float>({c.outputs, c.inputs / c.groups, c.kernel_h, c.kernel_w}, number))
                .constant(Values<float>({c.outputs}, number))
                .run();
        // Folds in the bit pattern, so even 0 and -0 count as different. The result depends on the
        // order of values and cases, and a changed case needs a new expected number.
        for (const float value : out.data) bits = (bits ^ std::bit_cast<std::uint32_t>(value)) * 0x100000001b3;
    }
    EXPECT_EQ(bits, 6416636788359379796u);
}

TEST(Convolution, RefusesWhatDoesNotFit) {
    // `spoil` changes one thing in a layer that otherwise fits. The first check runs it unspoilt,
    // so the refusals after it can be put down to that change.
    const auto code = [](auto spoil) {
        OneLayer layer(KelN_OpType::Conv);
        set(layer.parameters<KelN_ConvLayer>(), kCases[0]);
        Values<float> weights({5, 3, 3, 3}, wave);
        spoil(layer.parameters<KelN_ConvLayer>(), weights);
        return layer.input(Values<float>({1, 3, 10, 13}, wave))
            .constant(weights)
            .constant(Values<float>({5}, wave))
            .run_code();
    };
    EXPECT_EQ(code([](auto&, auto&) {}), kNetOk);
    EXPECT_EQ(code([](auto&, auto& weights) { weights = Values<float>({5, 3, 3, 2}, wave); }), kNetInvalid);
    // Two groups divide neither the 3 inputs nor the 5 outputs.
    EXPECT_EQ(code([](auto& conv, auto&) { conv.groups = 2; }), kNetInvalid);
    EXPECT_EQ(code([](auto& conv, auto&) { conv.activation = 4; }), kNetInvalid);
    const auto pads = [](std::int32_t top, std::int32_t bottom) {
        return [=](KelN_ConvLayer& conv, auto&) {
            conv.pad_left = conv.pad_right = 0;
            conv.pad_top = top;
            conv.pad_bottom = bottom;
        };
    };
    EXPECT_EQ(code(pads(0, -1)), kNetOk) << "cuts a row off";
    // The pads add up to 0, so the kernel would still fit, yet padding one side while cutting the
    // other is refused.
    EXPECT_EQ(code(pads(1, -1)), kNetInvalid);
}

// Callers look for the last line of a failure, which names the operator.
TEST(Convolution, FailuresEndWithTheOperator) {
    // The byte layers fail without help, their constant being a single number; the float layers
    // need `spoil` to fail.
    const auto last_line = [](KelN_OpType type, bool bytes, auto spoil) {
        const std::uint32_t element = bytes ? kU8 : kF32;
        OneLayer layer(type, {{.type = element}});
        bytes ? layer.input(Values<std::uint8_t>({1, 2, 4, 4}, hash)).constant(Values<std::uint8_t>({1}, hash))
              : layer.input(Values<float>({1, 2, 4, 4}, wave)).constant(Values<float>({32}, wave));
        spoil(layer);
        // Empties the log, so that the lines taken after the run are its own.
        platform::take_log();
        EXPECT_EQ(layer.run_code(), kNetInvalid);
        const auto lines = platform::take_log();
        const std::string text = lines.empty() ? "" : lines.back().text;
        // Drops everything up to the first ": " only, so the "Error: " in the deconvolution's line
        // stays. For an empty text the position wraps round to 1, and the minimum keeps `substr`
        // from throwing.
        return text.substr(std::min(text.size(), text.find(": ") + 2));
    };
    const auto alone = [](OneLayer&) {};
    EXPECT_EQ(last_line(KelN_OpType::Conv, true, alone), "[ERROR] mf_KelN_Conv_Quant_OpEnv_KnlSlide");
    EXPECT_EQ(last_line(KelN_OpType::InnerProduct, true, alone), "[ERROR] mf_KelN_InnerProduct_Quant_OpEnv_Neon");
    EXPECT_EQ(
        last_line(KelN_OpType::Conv, false, [](auto& l) { l.template parameters<KelN_ConvLayer>().activation = 4; }),
        "[ERROR] mf_KelN_Conv_FLOAT_OpEnv_KnlSlide");
    EXPECT_EQ(last_line(KelN_OpType::InnerProduct, false,
                        [](auto& l) { l.template parameters<KelN_InnerProductLayer>().activation = 4; }),
              "[ERROR] mf_KelN_InnerProduct_Float_OpEnv_Neon");
    EXPECT_EQ(last_line(KelN_OpType::DeConv, false,
                        [](auto& l) { l.template parameters<KelN_DeConvLayer>().activation[0] = 4; }),
              "Error: mf_KelN_DeConv_FLOAT_OpEnv_KnlSlide.");
}

} // namespace
} // namespace nyxe::engine::testing
