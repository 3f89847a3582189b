/*
 * Checks layers that draw on many elements for each output: softmax, largest elements, reductions,
 * normalisations and matrix products. Most tests run a layer on noise and compare it with a double
 * calculation from the definition, where line gathers the elements along one axis for the sums and
 * maxima. Inputs of bytes also go through scales and zero points, with wider tolerances for their
 * rounding. Small inputs written by hand settle ties, thresholds and rounding. The last test edits
 * a finished model, because its weights need padding between planes.
 */
#include "engine/layers/statistics.h"

#include <cmath>

#include "engine/layers/arrangement.h"
#include "engine/reference.h"

namespace nyxe::engine::testing {
namespace {

using Op = KelN_OpType;

// The values along an axis at a place, which is given with 0 on that axis.
template <class T> std::vector<double> line(const Values<T>& v, std::uint32_t axis, auto... place) {
    // The loop sets the entry of the axis itself, so callers may pass a complete place, as the
    // softmax test does, and still get the whole line. The pack must hold four unsigned numbers,
    // one for each dimension that at() takes.
    std::uint32_t p[] = {place...};
    std::vector<double> values;
    for (p[axis] = 0; p[axis] < v.shape[axis]; ++p[axis]) values.push_back(at(v, p[0], p[1], p[2], p[3]));
    return values;
}

TEST(Statistics, Softmax) {
    for (const std::uint32_t axis : {1u, 2u, 3u}) {
        auto in = noise<float>({2, 5, 3, 300});
        // The exponential of 1000 overflows even a double, so a layer that doesn't subtract the
        // largest value first would fail here.
        in.data[7] = 1000;
        OneLayer layer(Op::Softmax);
        layer.input(in).parameters<KelN_SoftmaxLayer>().axis = axis;
        expect_near(layer.run(),
                    expected<float>(in.shape,
                                    [&](auto... place) {
                                        double sum = 0;
                                        const auto values = line(in, axis, place...);
                                        // Subtracting the largest value leaves the quotient as it
                                        // is. The largest term becomes 1, so the sum is at least 1
                                        // and cannot overflow.
                                        const double most = *std::max_element(values.begin(), values.end());
                                        for (const double x : values) sum += std::exp(x - most);
                                        return std::exp(at(in, place...) - most) / sum;
                                    }),
                    2e-6);
        // Bytes, with the table that a model of this scale carries.
        const auto bytes = noise<std::uint8_t>({2, 5, 3, 20});
        const double scale = 0.05;
        OneLayer quantised(Op::Softmax, {{.type = kU8, .scale = 1.0f / 256, .zero_point = 30}});
        auto& p = quantised.input(bytes, {.scale = static_cast<float>(scale)}).parameters<KelN_SoftmaxLayer>();
        p.axis = axis;
        // Entry d is the weight of a byte that lies d steps below the largest, with 16384 standing
        // for one. At a scale of 0.05, d = 20 gives 16384 / e, rounded to 6027, and the last
        // entries round to 0.
        for (int d = 0; d < 256; ++d)
            p.weights[d] = static_cast<std::uint16_t>(std::lround(16384 * std::exp(-scale * d)));
        const auto out = quantised.run<std::uint8_t>();
        for_all(bytes.shape, [&](auto... place) {
            double sum = 0;
            // Each exponent is taken relative to the element itself, so the sum is one over its
            // share.
            for (const double q : line(bytes, axis, place...)) sum += std::exp(scale * (q - at(bytes, place...)));
            // A share s is stored as 30 + 256 * s: one of five equal bytes gets 30 + 51.2 = 81.2.
            // A share near 1 would pass 255, hence the limit.
            ASSERT_NEAR(at(out, place...), std::min(255.0, 30 + 256 / sum), 1.1);
        });
    }
}

TEST(Statistics, LargestChannelsAndColumns) {
    const auto in = noise<float>({2, 5, 3, 7});
    for (const std::uint32_t axis : {1u, 3u}) {
        const auto wanted = [&](auto... place) {
            const auto values = line(in, axis, place...);
            // max_element returns the first of equal values, the same choice that the test of ties
            // below asks of the layer.
            return std::max_element(values.begin(), values.end()) - values.begin();
        };
        // Indices come out as floats unless the output tensor asks for kI32; both forms must agree
        // with the same reference.
        OneLayer floats(Op::ArgMax), integers(Op::ArgMax, {{.type = kI32}});
        floats.input(in).parameters<KelN_ArgMaxLayer>().axis = axis;
        integers.input(in).parameters<KelN_ArgMaxLayer>().axis = axis;
        const auto out = floats.run();
        expect_near(out, expected<float>(out.shape, wanted));
        expect_near(integers.run<std::int32_t>(), expected<std::int32_t>(out.shape, wanted));
    }
    OneLayer ties(Op::ArgMax);
    // Channels 1 and 2 both hold 5, and the lower index wins.
    ties.input(Values<float>({1, 4, 1, 1}, {1, 5, 5, 2})).parameters<KelN_ArgMaxLayer>().axis = 1;
    EXPECT_EQ(ties.run().data[0], 1);

    OneLayer marks(Op::MaxSelect);
    // Marks the maximum of each place across the channels, ties included. The left column holds 1,
    // 2, 2 and gives 0, 1, 1; the right one holds 5, 5, 4 and gives 1, 1, 0.
    EXPECT_EQ(marks.input(Values<float>({1, 3, 1, 2}, {1, 5, 2, 5, 2, 4})).run().data,
              (std::vector<float>{0, 1, 1, 1, 1, 0}));
    OneLayer shares(Op::MaxSelectNorm);
    // Relative to the largest value, 4, the channels are 0.25, 0.75 and 1. The first is below the
    // threshold and becomes 0; the other two are divided by their sum, 1.75.
    shares.input(Values<float>({1, 3, 1, 1}, {1, 3, 4})).parameters<KelN_MaxSelectNormLayer>().threshold = 0.5f;
    const auto out = shares.run();
    EXPECT_FLOAT_EQ(out.data[0], 0);
    EXPECT_FLOAT_EQ(out.data[1], 0.75f / 1.75f);
    EXPECT_FLOAT_EQ(out.data[2], 1 / 1.75f);
}

TEST(Statistics, Reductions) {
    const auto in = noise<float>({2, 3, 5, 7});
    for (const std::uint32_t operation :
         {KelN_ReductionLayer::kMean, KelN_ReductionLayer::kSum, KelN_ReductionLayer::kMaximum})
        for (const bool channels : {true, false}) {
            OneLayer layer(Op::Reduction);
            auto& p = layer.input(in).parameters<KelN_ReductionLayer>();
            p.operation = operation;
            // Either the channels are reduced or the rows and columns together; the output keeps a
            // reduced axis with extent 1.
            p.reduces[1] = channels ? 1 : 0;
            p.reduces[2] = p.reduces[3] = channels ? 0 : 1;
            const auto out = layer.run();
            ASSERT_EQ(out.shape, channels ? (Shape{2, 1, 5, 7, 1}) : (Shape{2, 3, 1, 1, 1}));
            expect_near(out,
                        expected<float>(out.shape,
                                        [&](auto n, auto c, auto y, auto x) {
                                            std::vector<double> values;
                                            // Over channels one line of three values is enough.
                                            // Over a plane the loop below joins its five rows into
                                            // 35 values, and its condition on channels keeps it
                                            // from running in the first case.
                                            if (channels) values = line(in, 1, n, c, y, x);
                                            for (std::uint32_t row = 0; row < 5 && !channels; ++row)
                                                for (const double v : line(in, 3, n, c, row, x)) values.push_back(v);
                                            double sum = 0;
                                            for (const double v : values) sum += v;
                                            return operation == KelN_ReductionLayer::kMaximum
                                                       ? *std::max_element(values.begin(), values.end())
                                                   : operation == KelN_ReductionLayer::kSum
                                                       ? sum
                                                       : sum / static_cast<double>(values.size());
                                        }),
                        1e-5);
        }
    OneLayer bytes(Op::Reduction, {{.type = kU8}});
    // The channels average 4 / 3 and 5 / 3, so the expected 1 and 2 show that bytes are rounded to
    // the nearest and not cut off.
    auto& p = bytes.input(Values<std::uint8_t>({1, 2, 1, 3}, {1, 1, 2, 1, 2, 2})).parameters<KelN_ReductionLayer>();
    p.reduces[2] = p.reduces[3] = 1;
    EXPECT_EQ(bytes.run<std::uint8_t>().data, (std::vector<std::uint8_t>{1, 2}));
}

TEST(Statistics, Normalisations) {
    auto in = noise<float>({3, 3, 5, 7});
    std::fill_n(&in.data[105], 105, 0.0f); // the second batch has nothing to be divided by
    const Values<float> factors({1, 3, 1, 1}, {1, 2, -1}), addends({1, 3, 1, 1}, {0, 1, 0.5f});
    // The batch of zeros has no deviation, so epsilon alone keeps the divisor from being 0. Its
    // normalised values are 0 and the result is just the addend of each channel: 0, 1 and 0.5.
    OneLayer instance(Op::InstanceNorm);
    auto& p = instance.input(in).constant(factors).constant(addends).parameters<KelN_InstanceNormLayer>();
    p.epsilon = 1e-5f;
    p.mode = KelN_InstanceNormLayer::kAffine;
    p.activation = 1;
    expect_near(instance.run(),
                expected<float>(in.shape,
                                [&](auto n, auto c, auto y, auto x) {
                                    double sum = 0, squares = 0;
                                    for (std::uint32_t row = 0; row < 5; ++row)
                                        for (const double v : line(in, 3, n, c, row, x)) sum += v, squares += v * v;
                                    // A plane has 5 * 7 = 35 elements. The variance is the mean of
                                    // the squares less the square of the mean, and epsilon is
                                    // added inside the root.
                                    const double mean = sum / 35,
                                                 deviation = std::sqrt(squares / 35 - mean * mean + 1e-5);
                                    // The limit at 0 is the activation of 1 set above, applied
                                    // after the factor and the addend.
                                    return std::max(0.0, (at(in, n, c, y, x) - mean) / deviation * factors.data[c] +
                                                             addends.data[c]);
                                }),
                1e-5);

    // Normalising cancels the input's scale, so the reference works on raw bytes and uses the
    // output's scale and zero point alone. An element one deviation above the mean becomes 1 /
    // 0.02 + 128 = 178.
    OneLayer bytes(Op::InstanceNorm, {{.type = kU8, .scale = 0.02f, .zero_point = 128}});
    const auto plane = noise<std::uint8_t>({1, 2, 9, 13});
    const auto result = bytes.input(plane, {.scale = 0.1f}).run<std::uint8_t>();
    for_all(plane.shape, [&](auto n, auto c, auto y, auto x) {
        double sum = 0, squares = 0;
        for (std::uint32_t row = 0; row < 9; ++row)
            for (const double v : line(plane, 3, n, c, row, x)) sum += v, squares += v * v;
        const double mean = sum / 117, deviation = std::sqrt(squares / 117 - mean * mean);
        ASSERT_NEAR(at(result, n, c, y, x),
                    std::clamp((at(plane, n, c, y, x) - mean) / deviation / 0.02 + 128, 0.0, 255.0), 1.5);
    });

    OneLayer length(Op::NormalizeNN);
    expect_near(length.input(in).run(),
                expected<float>(in.shape,
                                [&](auto... place) {
                                    double squares = 0;
                                    for (const double v : line(in, 1, place...)) squares += v * v;
                                    // The input still has its batch of zeros. The small term under
                                    // the root makes that 0 / 1e-6 = 0 where a bare length would
                                    // give 0 / 0.
                                    return at(in, place...) / std::sqrt(squares + 1e-12);
                                }),
                1e-5);

    OneLayer constants(Op::Normalize);
    // Bytes become floats by (value - 128) / 128. The last, 127 / 128 = 0.9921875, is exact in
    // binary, so comparing for equality works.
    auto& q = constants.input(Values<std::uint8_t>({1, 1, 1, 3}, {0, 128, 255})).parameters<KelN_NormalizeLayer>();
    q.means[0] = 128;
    q.factors[0] = 1.0f / 128;
    EXPECT_EQ(constants.run().data, (std::vector<float>{-1, 0, 0.9921875f}));
}

TEST(Statistics, MatrixProducts) {
    for (const auto& [rows, inner, columns] : {std::array<std::uint32_t, 3>{5, 7, 37}, {2, 3, 1}, {9, 50, 16}}) {
        // The second matrix needs a seed of its own: with the default one it would start with the
        // same numbers as the first.
        const auto a = noise<float>({2, 3, rows, inner}), b = noise<float>({2, 3, inner, columns}, 2);
        const auto wanted = expected<float>({2, 3, rows, columns, 1}, [&](auto n, auto c, auto y, auto x) {
            double sum = 0;
            // One factor is widened to double first, so that neither the products nor the sum are
            // rounded to float.
            for (std::uint32_t k = 0; k < inner; ++k) sum += double{at(a, n, c, y, k)} * at(b, n, c, k, x);
            return sum;
        });
        OneLayer two(Op::MatMul);
        expect_near(two.input(a).input(b).run(), wanted, 1e-5);
    }
    // A vector of channels times a constant, for each of two batches
    const auto vectors = noise<float>({2, 64, 1, 1}), weights = noise<float>({1, 1, 64, 10}, 2);
    // The 64 channels of each batch serve as a row vector. Multiplied by the constant of 64 by 10
    // they give ten columns, with channels and rows down to 1.
    OneLayer dense(Op::MatMul);
    auto& p = dense.input(vectors).constant(weights).parameters<KelN_MatMulLayer>();
    p.order = KelN_MatMulLayer::kConstantSecond;
    p.output_extent = 10;
    p.activation = 1;
    expect_near(dense.run(),
                expected<float>({2, 1, 1, 10, 1},
                                [&](auto n, auto, auto, auto x) {
                                    double sum = 0;
                                    for (std::uint32_t k = 0; k < 64; ++k)
                                        sum += double{at(vectors, n, k, 0, 0)} * at(weights, 0, 0, k, x);
                                    return std::max(0.0, sum);
                                }),
                1e-5);
    // One constant for all batches on the left
    const auto left = noise<float>({1, 1, 4, 6}, 3), right = noise<float>({2, 3, 6, 5}, 4);
    OneLayer first(Op::MatMul);
    // The layer's input is the right factor here, and the constant of 4 by 6 stands on the left
    // for each batch and channel. The output extent is then its number of rows, 4.
    auto& q = first.input(right).constant(left).parameters<KelN_MatMulLayer>();
    q.order = KelN_MatMulLayer::kConstantFirst;
    q.output_extent = 4;
    expect_near(first.run(),
                expected<float>({2, 3, 4, 5, 1},
                                [&](auto n, auto c, auto y, auto x) {
                                    double sum = 0;
                                    for (std::uint32_t k = 0; k < 6; ++k)
                                        sum += double{at(left, 0, 0, y, k)} * at(right, n, c, k, x);
                                    return sum;
                                }),
                1e-5);
}

TEST(Statistics, MatricesOfWeightsMayHavePaddedPlanes) {
    NetWriter writer;
    const std::uint32_t in = writer.input({{1, 3, 5, 2, 1}}), out = writer.tensor();
    const std::uint32_t layer = writer.layer(Op::MatMul, {&in, 1}, {&out, 1});
    writer.parameters<KelN_MatMulLayer>(layer).order = KelN_MatMulLayer::kConstantFirst;
    writer.parameters<KelN_MatMulLayer>(layer).output_extent = 1;
    // Stored as tight planes of eight so that the padding is really present in the weights: five
    // elements that count, then three that must be skipped.
    const auto stored = noise<float>({1, 3, 1, 8}), data = noise<float>({1, 3, 5, 2}, 2);
    const std::uint32_t weights = writer.constant(layer, {stored.shape}, stored.data.data());
    writer.output(out);
    Model model = writer.finish();
    // Edits the tensor in the finished model before it is loaded. The width becomes 5, and
    // rounding that up to a multiple of 4 gives the eight elements from one plane to the next.
    KelN_Tensor& tensor = header(model).at<KelN_Tensor>(weights);
    tensor.shape[kW] = 5; // in planes of eight
    tensor.alignment[kC] = 4;
    LoadedNet net(model);
    ASSERT_EQ(net.create(), kNetOk);
    Values<float> result({1, 3, 1, 2}, [](std::size_t) { return 0; });
    qubo_set_input_data(net.get(), 0, data.data.data());
    qubo_set_output_data(net.get(), 0, result.data.data());
    ASSERT_EQ(qubo_net_run(net.get(), 0), kNetOk);
    expect_near(result,
                expected<float>(result.shape,
                                [&](auto, auto c, auto, auto x) {
                                    double sum = 0;
                                    // Stops at 5, while at() still steps by the stored width of 8:
                                    // channel 1 uses elements 8 to 12. Noise in the skipped places
                                    // would show in the sums if the layer read planes of five.
                                    for (std::uint32_t k = 0; k < 5; ++k)
                                        sum += double{at(stored, 0, c, 0, k)} * at(data, 0, c, k, x);
                                    return sum;
                                }),
                1e-5);
}

} // namespace
} // namespace nyxe::engine::testing
