/*
 * Runs layers that work element by element in small nets and compares the results with the same
 * formulas written out in plain C++. Most tests give a `OneLayer` its inputs, constants and
 * parameters in the order the operator takes them, run it, and hold the output against `expected`,
 * which asks a lambda for the value at each place. Byte tensors carry a scale and a zero point, so
 * those tests also work out the fixed point multipliers that a model would bring. The tests of
 * fixed point packing write their nets with `NetWriter` and bind buffers themselves, because they
 * check memory layout and who owns the output buffer.
 */
#include "engine/layers/elementwise.h"

#include <cmath>
#include <limits>

#include "engine/layers/arrangement.h"
#include "engine/reference.h"

namespace nyxe::engine::testing {
namespace {

using Op = KelN_OpType;

TEST(Elementwise, InputsOfOneElementAreRepeated) {
    const std::initializer_list<std::uint32_t> shapes[] = {{2, 6, 5, 13}, {2, 6, 1, 1}, {2, 1, 5, 13},
                                                           {2, 6, 5, 1},  {1, 1, 1, 1}, {1, 6, 1, 13}};
    // The remainder repeats a dimension of one element, as n % 1 is 0, and leaves an index into a
    // full dimension as it is.
    const auto value = [](const Values<float>& v, auto n, auto c, auto h, auto w) {
        return at(v, n % v.shape[0], c % v.shape[1], h % v.shape[2], w % v.shape[3]);
    };
    const auto a = noise<float>({2, 6, 5, 13}, 7);
    for (const auto& shape : shapes)
        for (const std::uint32_t method : {0u, 1u, 2u}) {
            const auto b = noise<float>(shape, 8);
            OneLayer layer(Op::Eltwise);
            layer.input(a).input(b).input(a);
            layer.parameters<KelN_EltwiseLayer>().method = method;
            // `a` is also the third input, so a product is x * y * x and a sum x + y + x, while a
            // maximum does not change by it.
            const auto wanted = expected<float>(a.shape, [&](auto... place) {
                const float x = value(a, place...), y = value(b, place...);
                return method == 0 ? x * y * x : method == 1 ? x + y + x : std::max(x, y);
            });
            expect_near(layer.run(), wanted);
        }
    // NaN on either side has to win. The result is spelled out because std::max would depend on
    // the order: std::max(1, NaN) is 1, std::max(NaN, 1) is NaN.
    constexpr float kNone = std::numeric_limits<float>::quiet_NaN();
    OneLayer largest(Op::Eltwise);
    largest.input(Values<float>({3}, {kNone, 1, 2})).input(Values<float>({3}, {1, kNone, 3}));
    largest.parameters<KelN_EltwiseLayer>().method = KelN_EltwiseLayer::kMaximum;
    expect_near(largest.run(), Values<float>({3}, {kNone, kNone, 3}));
    // A width of 12 against 13 is neither equal nor one, so nothing can be repeated.
    OneLayer misfit(Op::Eltwise);
    EXPECT_EQ(misfit.input(a).input(noise<float>({2, 6, 5, 12})).run_code(), kNetInvalid);
}

TEST(Elementwise, ChannelsServeGroupsInProducts) {
    const auto a = noise<float>({2, 8, 3, 5}), b = noise<float>({2, 2, 3, 5}, 2);
    OneLayer layer(Op::Eltwise);
    layer.input(a).input(b).parameters<KelN_EltwiseLayer>().method = 0;
    // Each of the two channels of `b` serves four of `a`: channels 0 to 3 take the first, 4 to 7
    // the second.
    expect_near(layer.run(), expected<float>(a.shape, [&](auto n, auto c, auto h, auto w) {
                    return at(a, n, c, h, w) * at(b, n, c / 4, h, w);
                }));
}

TEST(Elementwise, BytesOfDifferentScales) {
    const TensorForm forms[] = {
        {.scale = 0.5f, .zero_point = 10}, {.scale = 0.25f, .zero_point = 200}, {.scale = 1, .zero_point = 3}};
    const TensorForm out{.type = kU8, .scale = 0.8f, .zero_point = 128};
    const auto real = [](const TensorForm& f, int q) { return f.scale * static_cast<float>(q - f.zero_point); };
    for (const std::uint32_t count : {2u, 3u})
        for (const bool adds : {true, false}) {
            OneLayer layer(Op::Eltwise, {out});
            auto& p = layer.parameters<KelN_EltwiseLayer>();
            p.method = adds ? 1 : 0;
            std::vector<Values<std::uint8_t>> in;
            // A product needs a single multiplier, made of all input scales over the output's.
            // With two inputs that is 0.5 * 0.25 / 0.8 = 0.15625, or about 655360 with 22 fraction
            // bits.
            double product = 1 / out.scale;
            for (std::uint32_t i = 0; i < count; ++i) {
                // The last is one value a channel.
                in.push_back(i == count - 1 ? noise<std::uint8_t>({2, 3, 1, 1}, i)
                                            : noise<std::uint8_t>({2, 3, 5, 10}, i));
                layer.input(in[i], forms[i]);
                product *= forms[i].scale;
                // A sum has a multiplier for each input instead: the first is 0.5 / 0.8 = 0.625,
                // about 2621440.
                if (adds) p.multipliers[i] = static_cast<int>(forms[i].scale / out.scale * (1 << 22));
            }
            if (!adds) p.multipliers[0] = static_cast<int>(product * (1 << 22));
            const auto wanted = expected<std::uint8_t>(in[0].shape, [&](auto n, auto c, auto h, auto w) {
                double value = adds ? 0 : 1;
                for (std::uint32_t i = 0; i < count; ++i) {
                    // The last input has only one row and one column, so it is read at 0, 0 for
                    // every place of its channel.
                    const bool one = i == count - 1;
                    const double x = real(forms[i], at(in[i], n, c, one ? 0 : h, one ? 0 : w));
                    value = adds ? value + x : value * x;
                }
                // Adding 0.5 before the floor rounds to the nearest, and the clamp saturates as a
                // byte does. The comparison below still allows a step of 1, since the multipliers
                // lost their fractions in the cast.
                return std::clamp(std::floor(value / out.scale + out.zero_point + 0.5), 0.0, 255.0);
            });
            const auto result = layer.run<std::uint8_t>();
            ASSERT_EQ(result.shape, wanted.shape);
            for (std::size_t i = 0; i < wanted.data.size(); ++i) ASSERT_NEAR(result.data[i], wanted.data[i], 1);
        }
}

TEST(Elementwise, VolumesAddUp) {
    const TensorForm five{.layout = kPlanar5D};
    const auto a = noise<float>({2, 3, 4, 5, 6}), b = noise<float>({2, 3, 4, 5, 6}, 2);
    OneLayer layer(Op::Eltwise, {five});
    // Activation 1 cuts negative sums to zero. Each output is one float addition, so the test can
    // ask for equality.
    layer.input(a, five).input(b, five).parameters<KelN_EltwiseLayer>().activation = 1;
    const auto out = layer.run();
    for (std::size_t i = 0; i < a.data.size(); ++i) ASSERT_EQ(out.data[i], std::max(0.0f, a.data[i] + b.data[i]));
}

// An operator and its formula in double precision. The lambdas capture nothing, which is what lets
// them become plain function pointers.
struct Curve {
    Op type;
    double (*wanted)(double x);
};

TEST(Elementwise, Curves) {
    // x has to be the first argument of std::max and std::clamp: their comparisons with NaN are
    // false and return it, so each formula passes NaN on as the layer must.
    const Curve curves[] = {
        {Op::ReLU, [](double x) { return std::max(x, 0.0); }},
        {Op::ReLU6, [](double x) { return std::clamp(x, 0.0, 6.0); }},
        {Op::Sigmoid, [](double x) { return 1 / (1 + std::exp(-x)); }},
        {Op::TanH, [](double x) { return std::tanh(x); }},
        {Op::HardSwish, [](double x) { return x * std::clamp(x + 3, 0.0, 6.0) / 6; }},
        {Op::HardSigmoid, [](double x) { return std::clamp(0.2 * x + 0.5, 0.0, 1.0); }},
    };
    auto in = noise<float>({2, 3, 5, 13});
    // Stretches the noise over more of the bends at -3, 0, 3 and 6; the values set below add both
    // saturated ends, NaN and an exact zero.
    for (float& x : in.data) x *= 5;
    in.data[0] = 100;
    in.data[1] = -100;
    in.data[2] = std::numeric_limits<float>::quiet_NaN();
    in.data.back() = 0;
    for (const Curve& curve : curves) {
        OneLayer layer(curve.type);
        layer.input(in);
        // The layer takes its line from parameters, which have to agree with the 0.2 and 0.5 in
        // the table.
        if (curve.type == Op::HardSigmoid) {
            layer.parameters<KelN_HardSigmoidLayer>().slope = 0.2f;
            layer.parameters<KelN_HardSigmoidLayer>().offset = 0.5f;
        }
        SCOPED_TRACE(static_cast<int>(curve.type));
        expect_near(layer.run(),
                    expected<float>(in.shape, [&](auto... place) { return curve.wanted(at(in, place...)); }), 2e-6);
    }
}

TEST(Elementwise, BytesFollowTheSameCurves) {
    // Each of the 256 bytes occurs once, at the index of its own value, so out.data[q] is the
    // answer for byte q. With `from` they cover -5 to 7.75.
    Values<std::uint8_t> in({1, 1, 16, 16}, [](std::size_t i) { return i; });
    const TensorForm from{.scale = 0.05f, .zero_point = 100}, to{.type = kU8, .scale = 0.04f, .zero_point = 20};
    // The wanted value is not rounded, so a correct byte may differ by half a step, and 0.51
    // leaves a little for float error. Byte 255 is 7.75, which ReLU keeps: 7.75 / 0.04 + 20 =
    // 213.75, to be stored as 214.
    const auto check = [&](OneLayer& layer, auto wanted) {
        const auto out = layer.run<std::uint8_t>();
        for (int q = 0; q < 256; ++q) {
            const double real = wanted(from.scale * (q - from.zero_point));
            ASSERT_NEAR(out.data[static_cast<std::size_t>(q)], std::clamp(real / to.scale + to.zero_point, 0.0, 255.0),
                        0.51);
        }
    };
    OneLayer relu(Op::ReLU, {to});
    check(relu.input(in, from), [](double x) { return std::max(x, 0.0); });

    OneLayer swish(Op::HardSwish, {to});
    auto& p = swish.input(in, from).parameters<KelN_HardSwishLayer>();
    // Both multipliers have 14 fraction bits and are cut to integers. The gate's is 0.05 / 6 *
    // 16384 = 136.5 and becomes 136, which makes the gate slightly small; hence the wider
    // tolerance of 1.1 below.
    p.shift = 14;
    p.output_multiplier = static_cast<int>(from.scale / to.scale * (1 << 14));
    p.gate_multiplier = static_cast<int>(from.scale / 6 * (1 << 14));
    const auto out = swish.run<std::uint8_t>();
    for (int q = 0; q < 256; ++q) {
        const double x = from.scale * (q - from.zero_point), y = x * std::clamp(x + 3, 0.0, 6.0) / 6;
        ASSERT_NEAR(out.data[static_cast<std::size_t>(q)], std::clamp(y / to.scale + to.zero_point, 0.0, 255.0), 1.1);
    }

    OneLayer prelu(Op::PReLU, {to});
    // The slope already includes the change of scale: -0.5 * 1.25 with 20 fraction bits. Being
    // negative, it turns negative inputs positive: byte 0 is -5, becomes 2.5 and belongs at 2.5 /
    // 0.04 + 20 = 82.5.
    prelu.input(in, from).constant(
        Values<std::int32_t>({1, 1, 1, 1}, {static_cast<int>(-0.5 * from.scale / to.scale * (1 << 20))}));
    prelu.parameters<KelN_PReLULayer>().shift = 20;
    prelu.parameters<KelN_PReLULayer>().positive_multiplier = static_cast<int>(from.scale / to.scale * (1 << 20));
    check(prelu, [](double x) { return x < 0 ? -0.5 * x : x; });
}

TEST(Elementwise, ChannelsHaveTheirOwnFactorsSlopesAndBounds) {
    const auto in = noise<float>({2, 3, 5, 7});
    const Values<float> factors({1, 3, 1, 1}, {2, -1, 0.5f}), addends({1, 3, 1, 1}, {0.1f, 0.2f, -1});
    const TensorForm channels{.layout = 2};

    OneLayer scale(Op::Scale);
    // Factors come before addends, and the activation acts on the finished sum. The wanted value
    // uses std::fma, which rounds once.
    scale.input(in).constant(factors, channels).constant(addends, channels).parameters<KelN_ScaleLayer>().activation =
        1;
    expect_near(scale.run(), expected<float>(in.shape, [&](auto n, auto c, auto h, auto w) {
                    return std::max(0.0f, std::fma(at(in, n, c, h, w), factors.data[c], addends.data[c]));
                }));

    const auto each = noise<float>({2, 3, 5, 7}, 3);
    OneLayer scale_each(Op::Scale);
    // A constant of the input's full shape gives every element its own factor, and the addends may
    // be left out.
    expect_near(scale_each.input(in).constant(each).run(),
                expected<float>(in.shape, [&](auto... place) { return at(in, place...) * at(each, place...); }));

    OneLayer prelu(Op::PReLU);
    expect_near(prelu.input(in).constant(factors, channels).run(),
                expected<float>(in.shape, [&](auto n, auto c, auto h, auto w) {
                    // The factors now are slopes for negative inputs only; the -1 of the second
                    // channel makes that one an absolute value.
                    const float x = at(in, n, c, h, w);
                    return x < 0 ? x * factors.data[c] : x;
                }));

    OneLayer clamp(Op::Clamp);
    // The upper bounds are the first constant and the lower ones the second. Swapped, they would
    // leave std::clamp and the layer with empty ranges.
    const Values<float> high({1, 3, 1, 1}, {1, 0.5f, 3}), low({1, 3, 1, 1}, {0, -0.5f, -3});
    expect_near(clamp.input(in).constant(high, channels).constant(low, channels).run(),
                expected<float>(in.shape, [&](auto n, auto c, auto h, auto w) {
                    return std::clamp(at(in, n, c, h, w), low.data[c], high.data[c]);
                }));

    const auto a = noise<float>({2, 3, 1, 1}, 4), y = noise<float>({2, 3, 5, 7}, 5);
    OneLayer axpy(Op::Axpy);
    // The order of inputs is a, x, y for a * x + y, with one `a` for each channel.
    expect_near(axpy.input(a).input(in).input(y).run(), expected<float>(in.shape, [&](auto n, auto c, auto h, auto w) {
                    return at(y, n, c, h, w) + at(in, n, c, h, w) * at(a, n, c, 0, 0);
                }));
}

// Multipliers of models use the whole range of their type, with as many bits behind the point as that takes.
TEST(Elementwise, BytesTakeUpTo61FractionBits) {
    const Values<std::uint8_t> in({1, 2, 3, 10}, [](std::size_t) { return 255; });
    const TensorForm out{.type = kU8, .zero_point = 9};
    constexpr std::int32_t kMultiplier = 1 << 30;
    // The multiplier is 2^30, so a shift of 31 halves: 127.5 rounds up to 128, and the zero point
    // 9 makes 137. A shift of 36 gives 3.98, thus 4 + 9 = 13; with 61 only the zero point is left.
    // 62 is one bit too many and is refused.
    const auto check = [](auto layer) { // `layer` makes one with a shift
        EXPECT_EQ(layer(31).template run<std::uint8_t>().data.back(), 137) << "255 / 2";
        EXPECT_EQ(layer(36).template run<std::uint8_t>().data.back(), 13) << "255 / 64";
        EXPECT_EQ(layer(61).template run<std::uint8_t>().data.back(), 9);
        EXPECT_EQ(layer(62).run_code(), kNetInvalid);
    };
    // Returns a maker of layers that have `in` as first input, to which `set` adds the rest. It
    // captures by copy because `type` and `set` are gone when `with` returns.
    const auto with = [&](Op type, auto set) {
        return [=](std::uint32_t shift) {
            OneLayer layer(type, {out});
            layer.input(in);
            set(layer, shift);
            return layer;
        };
    };
    const Values<std::uint8_t> nothing({1, 2, 3, 10}, [](std::size_t) { return 0; }), one({1, 2, 1, 1}, {1, 1});
    // The second input is all zeros, so the sum is the first one scaled and the same numbers hold.
    check(with(Op::Eltwise, [=](OneLayer& layer, std::uint32_t shift) {
        auto& p = layer.input(nothing).parameters<KelN_EltwiseLayer>();
        p.multipliers[0] = p.multipliers[1] = kMultiplier;
        p.shift = shift;
    }));
    // The last element of the output comes from the second copy of `in`, so this one looks at the
    // second multiplier.
    check(with(Op::Concat, [=](OneLayer& layer, std::uint32_t shift) {
        auto& p = layer.input(in).parameters<KelN_ConcatLayer>();
        p.multipliers[0] = p.multipliers[1] = kMultiplier;
        p.shift = shift;
    }));
    check(with(Op::Scale, [=](OneLayer& layer, std::uint32_t shift) {
        // The addends repeat the output's zero point, which the wanted values count once.
        auto& p = layer.constant(Values<std::int32_t>({2}, {kMultiplier, kMultiplier}))
                      .constant(Values<std::int32_t>({2}, {9, 9}))
                      .parameters<KelN_ScaleLayer>();
        p.shift = shift;
    }));
    // Builds its layer without `with`, because here the factor for each channel has to come before
    // `in`. There is no third input, so nothing is added to the product.
    check([=](std::uint32_t shift) {
        OneLayer layer(Op::Axpy, {out});
        auto& p = layer.input(one).input(in).parameters<KelN_AxpyLayer>();
        p.product_multiplier = kMultiplier;
        p.shift = shift;
        return layer;
    });
}

// Numbers become fixed point in packed rows of 8, and what they were.
std::vector<float> there_and_back(const Shape& shape, const std::vector<float>& data, std::vector<float> back) {
    // Multiplying by 256 keeps eight fraction bits, so numbers in steps of 1/256 return exactly;
    // -7.75 travels as -1984. `back` is a copy that serves as the caller's buffer and may be
    // longer than the output, to show what lies behind it.
    NetWriter writer;
    const std::uint32_t first = writer.input({shape});
    const std::uint32_t packed = writer.tensor({.type = kI32});
    const std::uint32_t last = writer.tensor();
    writer.parameters<KelN_FixPointLayer>(writer.layer(Op::FixPoint, {&first, 1}, {&packed, 1})).multiplier = 256;
    writer.parameters<KelN_FixPointLayer>(writer.layer(Op::UnfixPoint, {&packed, 1}, {&last, 1})).multiplier = 256;
    std::fill_n(writer.tensor_at(packed).alignment, 5, 1);
    writer.tensor_at(packed).alignment[0] = 8;
    writer.output(last);
    LoadedNet net(writer.finish());
    EXPECT_EQ(net.create(), kNetOk);
    qubo_set_input_data(net.get(), 0, data.data());
    qubo_set_output_data(net.get(), 0, back.data());
    EXPECT_EQ(qubo_net_run(net.get(), 0), kNetOk);

    // Another buffer, of longer rows, and other numbers: the first one is the caller's again.
    const std::vector<float> result = back, zeros(data.size());
    // Rows grow to at most 64 times their length, so this is room enough for any shape. If the net
    // still held the first buffer, the zeros of this run would show up in `back`.
    std::vector<float> other(64 * data.size());
    const std::uint32_t alignment[] = {64, 1, 1, 1};
    qubo_set_input_data(net.get(), 0, zeros.data());
    qubo_set_output_data(net.get(), 0, other.data());
    qubo_set_output_shape4d(net.get(), 0, alignment);
    EXPECT_EQ(qubo_net_run(net.get(), 0), kNetOk);
    EXPECT_EQ(back, result);
    return back;
}

TEST(Elementwise, PacksNumbersByOneRule) {
    enum { kNumbers = 0, kRealign = 3 };
    const struct {
        std::uint32_t mode, type;
        std::array<std::uint32_t, 4> steps; // of which only one counts, or none
        std::size_t row, plane, batch;
    } cases[] = {{kNumbers, kI32, {8, 4, 4, 8}, 8, 16, 48},
                 {kNumbers, kI32, {1, 1, 4, 8}, 5, 10, 40},
                 {kRealign, kF32, {8, 4, 4, 8}, 5, 10, 30}};
    // The shape has rows of 5, planes of 2 rows and batches of 3 channels. In the first case rows
    // grow to 8, so planes are 16 and batches 48. In the second the 4 rounds the channels up, for
    // batches of 40, and the 8 after it does nothing. Realigning ignores all steps.
    for (const auto& c : cases) {
        NetWriter writer;
        const std::uint32_t in = writer.input({{2, 3, 2, 5, 1}}), packed = writer.tensor({.type = c.type});
        auto& layer = writer.parameters<KelN_FixPointLayer>(writer.layer(Op::FixPoint, {&in, 1}, {&packed, 1}));
        layer.mode = c.mode;
        layer.multiplier = 1;
        std::copy_n(c.steps.data(), 4, writer.tensor_at(packed).alignment);
        writer.output(packed);
        LoadedNet net(writer.finish());
        ASSERT_EQ(net.create(), kNetOk);
        std::vector<float> data(60), out(60);
        for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<float>(i + 1);
        qubo_set_input_data(net.get(), 0, data.data());
        qubo_set_output_data(net.get(), 0, out.data());
        ASSERT_EQ(qubo_net_run(net.get(), 0), kNetOk);
        // Looks at the packed tensor where the net itself keeps it, since the padding between rows
        // is what the test is about.
        const auto* memory = reinterpret_cast<const std::uint32_t*>(net->at<KelN_Tensor>(packed).bound);
        for (std::size_t i = 0; i < data.size(); ++i) {
            // Splits i into batch, channel, row and column. In the first case i = 37 is batch 1,
            // channel 0, row 1, column 2, thus 48 + 8 + 2 = 58.
            const std::size_t at = i / 30 * c.batch + i / 10 % 3 * c.plane + i / 5 % 2 * c.row + i % 5;
            // Realigned data are still floats and only their bits are read. The fixed point
            // numbers are whole and positive, as the multiplier is 1, so reading them unsigned is
            // enough.
            const float value = c.type == kF32 ? std::bit_cast<float>(memory[at]) : static_cast<float>(memory[at]);
            ASSERT_EQ(value, data[i]) << i;
        }
    }
}

TEST(Elementwise, BytesBecomeFloatsAndFixedPoint) {
    // 60 elements in steps of 4 end at 236 and stay inside a byte.
    const Values<std::uint8_t> in({1, 2, 3, 10}, [](std::size_t i) { return i * 4; });
    const TensorForm form{.scale = 0.5f, .zero_point = 128};
    OneLayer dequantize(Op::Dequantize);
    const auto out = dequantize.input(in, form).run();
    for (std::size_t i = 0; i < in.data.size(); ++i)
        EXPECT_EQ(out.data[i], 0.5f * (static_cast<float>(in.data[i]) - 128));

    std::vector<float> data(60);
    // Quarters from -7.75 to 7 are multiples of 1/256, so the way there and back loses nothing.
    // The rows of 5 need padding to 8 on the way.
    for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<float>(i) / 4 - 7.75f;
    EXPECT_EQ(there_and_back({2, 3, 2, 5, 1}, data, std::vector<float>(60)), data);
    // Rows of 8 fill the packing exactly, unlike those above.
    data.resize(32);
    EXPECT_EQ(there_and_back({1, 2, 2, 8, 1}, data, std::vector<float>(32)), data) << "in the caller's own buffer";
    // The net's planes end at multiples of four elements, the caller's buffer with the fifth.
    EXPECT_EQ(there_and_back({1, 1, 1, 5, 1}, {1, 2, 3, 4, 5}, std::vector<float>(6, 7)),
              (std::vector<float>{1, 2, 3, 4, 5, 7}));
}

} // namespace
} // namespace nyxe::engine::testing
