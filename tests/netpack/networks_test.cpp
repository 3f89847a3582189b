// Small networks of the kinds that people bring, as training tools write them out, against plain loops.
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "netpack/model.h"

namespace nyxe::tools {
namespace {

// Numbers between -size and size that look random.
Array noise(const Dims& dims, double size, double seed) {
    Array array{dims, 1, {}};
    for (std::size_t i = 0; i < count(dims); ++i) {
        // The same dims, size and seed always give the same numbers, so a failure can be repeated.
        // The part after the point lies in [0, 1) and is stretched to [-1, 1): 0.75 with size 0.5
        // gives 0.25. Rounding to float lets the plain loops start from the numbers that a net of
        // floats holds.
        const double value = std::sin(static_cast<double>(i + 1) * 12.9898 + seed * 78.233) * 43758.5453;
        array.values.push_back(static_cast<float>(size * (2 * (value - std::floor(value)) - 1)));
    }
    return array;
}

void expect_near(const Numbers& result, const Numbers& expected) {
    // The sizes have to agree before the loop indexes both. An ASSERT leaves only this function,
    // not the test that called it.
    ASSERT_EQ(result.size(), expected.size());
    for (std::size_t i = 0; i < result.size(); ++i) ASSERT_NEAR(result[i], expected[i], 2e-5) << i;
}

// Channels lie one after another, each row by row. at() checks no bounds, so at(c, 0, i) can walk
// through a whole channel with i beyond the width, which the tests use. inside() gives 0 around
// the picture, which is the zero padding of a convolution, but it does not check the channel.
struct Picture {
    int channels, height, width;
    Numbers values;

    double& at(int c, int y, int x) { return values[static_cast<std::size_t>((c * height + y) * width + x)]; }
    double inside(int c, int y, int x) { return y < 0 || x < 0 || y >= height || x >= width ? 0 : at(c, y, x); }
};

Picture empty(int channels, int height, int width) {
    // All values start at 0, which convolve() relies on when it adds to them.
    return {channels, height, width, Numbers(static_cast<std::size_t>(channels * height * width))};
}

// With the middle of the kernel on every `stride`th pixel.
Picture convolve(Picture in, const Array& weights, int stride, int groups = 1) {
    // Weights are laid out as outputs, inputs of one group, and a square kernel.
    const int outputs = int(weights.dims[0]), inputs = int(weights.dims[1]), side = int(weights.dims[2]);
    // Sizes are rounded up, so that 9 columns with stride 2 give 5.
    Picture out = empty(outputs, (in.height + stride - 1) / stride, (in.width + stride - 1) / stride);
    // An output reads only the channels of its group: with 3 outputs in 3 groups, output 2 reads
    // channel 2 alone. k counts through the kernel row by row; with side 3, k = 5 is the pixel one
    // to the right of the middle.
    for (int o = 0; o < outputs; ++o)
        for (int y = 0; y < out.height; ++y)
            for (int x = 0; x < out.width; ++x)
                for (int i = 0; i < inputs; ++i)
                    for (int k = 0; k < side * side; ++k)
                        out.at(o, y, x) +=
                            weights.values[static_cast<std::size_t>((o * inputs + i) * side * side + k)] *
                            in.inside(o / (outputs / groups) * inputs + i, y * stride + k / side - side / 2,
                                      x * stride + k % side - side / 2);
    return out;
}

// A block that mixes channels by computing with its own shape.
TEST(Networks, ShuffleTheirChannels) {
    // `deep` has one input channel for each output and is used with 3 groups; `wide` mixes all 6
    // channels pixel by pixel.
    const Array deep = noise({3, 1, 3, 3}, 0.5, 1), wide = noise({6, 6, 1, 1}, 0.5, 2);
    Model model({1, 6, -1, -1}, {1, 6, -1, -1});
    model.constant("deep", deep).constant("wide", wide).constant("zero", integers({0})).constant("one", integers({1}));
    model.constant("two", integers({2})).constant("rest", integers({2})).constant("end", integers({4}));
    model.node("Conv", {"x", "wide"}, "mixed").node("Relu", {"mixed"}, "a");
    model.constant("three", integers({3})).constant("six", integers({6}));
    // The inputs after the data are start, end and axis, so `left` is channels 0 to 2 and `right`
    // channels 3 to 5.
    model.node("Slice", {"a", "zero", "three", "one"}, "left").node("Slice", {"a", "three", "six", "one"}, "right");
    model.node("Conv", {"right", "deep"}, "new", {{"group", {3}}, {"pads", {1, 1, 1, 1}}});
    model.node("Concat", {"left", "new"}, "both", {{"axis", {1}}}).node("Shape", {"both"}, "shape");
    // The indices are lists of one number, so the results stay lists of one and Concat can join
    // them below.
    model.node("Gather", {"shape", "zero"}, "n")
        .node("Gather", {"shape", "one"}, "c")
        .node("Div", {"c", "two"}, "half");
    // For an input of 1 x 6 x 5 x 7, `plane` is {5, 7} and `to` becomes {1, 2, 3, 5, 7}.
    model.node("Slice", {"shape", "rest", "end"}, "plane")
        .node("Concat", {"n", "two", "half", "plane"}, "to", {{"axis", {0}}});
    // Swapping the axes of 2 halves and 3 channels puts the channels in the order 0, 3, 1, 4, 2, 5
    // once the last Reshape makes them flat again.
    model.node("Reshape", {"both", "to"}, "groups")
        .node("Transpose", {"groups"}, "turned", {{"perm", {0, 2, 1, 3, 4}}});
    model.node("Reshape", {"turned", "shape"}, "y");

    Picture in{6, 5, 7, noise({1, 6, 5, 7}, 1, 3).values};
    Picture a = convolve(in, wide, 1), right = empty(3, 5, 7), expected = empty(6, 5, 7);
    for (double& value : a.values) value = std::max(value, 0.);
    // A channel has 5 * 7 = 35 values, so this skips the three channels of the left half.
    std::copy(a.values.begin() + 3 * 35, a.values.end(), right.values.begin());
    right = convolve(right, deep, 1, 3);
    // Even channels come from the left half and odd ones from the convolved right half: channel 3
    // is channel 1 of `right`.
    for (int c = 0; c < 6; ++c)
        for (int i = 0; i < 35; ++i) expected.at(c, 0, i) = c % 2 == 0 ? a.at(c / 2, 0, i) : right.at(c / 2, 0, i);
    // The model leaves height and width open, so they are settled here, before the net is packed.
    expect_near(model.run(in.values, {{"x", {1, 6, 5, 7}}}), expected.values);
}

// A picture made smaller, and larger again to the size that it had.
TEST(Networks, SegmentPicturesOfAnySize) {
    // `out` takes 6 channels, the 2 of the input and the 4 that `down` makes.
    const Array down = noise({4, 2, 3, 3}, 0.5, 1), out = noise({1, 6, 1, 1}, 0.5, 2);
    Model model({1, 2, -1, -1}, {1, 1, -1, -1});
    model.constant("down", down).constant("out", out).constant("two", integers({2})).constant("four", integers({4}));
    // The empty array stands in for the region and the scales of Resize, so that the sizes in `to`
    // decide.
    model.constant("none", {{0}, 1, {}})
        .node("Conv", {"x", "down"}, "small", {{"strides", {2, 2}}, {"pads", {1, 1, 1, 1}}});
    model.node("Shape", {"x"}, "shape")
        .node("Slice", {"shape", "two", "four"}, "plane")
        .node("Shape", {"small"}, "other");
    model.constant("zero", integers({0})).node("Slice", {"other", "zero", "two"}, "front");
    // Batch and channels come from the small picture, height and width from the input: {1, 4} and
    // {6, 9} make {1, 4, 6, 9}.
    model.node("Concat", {"front", "plane"}, "to", {{"axis", {0}}});
    model.node("Resize", {"small", "none", "none", "to"}, "large", {}, {{"mode", "linear"}});
    model.node("Concat", {"x", "large"}, "all", {{"axis", {1}}}).node("Conv", {"all", "out"}, "score");
    model.node("Sigmoid", {"score"}, "y");

    Picture in{2, 6, 9, noise({1, 2, 6, 9}, 1, 3).values}, small = convolve(in, down, 2), all = empty(6, 6, 9);
    std::copy(in.values.begin(), in.values.end(), all.values.begin());
    const auto blend = [&](int c, double y, double x) {
        // Places outside the centres of the border pixels take the border's value. At the last
        // row, y equals `top`, so the row below has weight 0 and it does no harm that `bottom` is
        // the same row.
        y = std::clamp(y, 0., small.height - 1.);
        x = std::clamp(x, 0., small.width - 1.);
        const int top = int(y), left = int(x), bottom = std::min(top + 1, small.height - 1),
                  right = std::min(left + 1, small.width - 1);
        return (small.at(c, top, left) * (left + 1 - x) + small.at(c, top, right) * (x - left)) * (top + 1 - y) +
               (small.at(c, bottom, left) * (left + 1 - x) + small.at(c, bottom, right) * (x - left)) * (y - top);
    };
    // Resize by default lines up pixel centres, hence the two halves. From 3 rows to 6, row 0
    // falls on -0.25 and is clamped to 0, while row 1 falls on 0.25 and takes three quarters of
    // row 0 and one quarter of row 1.
    for (int c = 0; c < 4; ++c)
        for (int y = 0; y < 6; ++y)
            for (int x = 0; x < 9; ++x)
                all.at(2 + c, y, x) = blend(c, (y + 0.5) * small.height / 6 - 0.5, (x + 0.5) * small.width / 9 - 0.5);
    Picture expected = convolve(all, out, 1);
    for (double& value : expected.values) value = 1 / (1 + std::exp(-value));
    expect_near(model.run(in.values, {{"x", {1, 2, 6, 9}}}), expected.values);
}

using Rows = std::vector<Numbers>;

// Each row needs as many numbers as the matrix has rows; this is not checked.
Rows multiply(const Rows& rows, const Array& matrix) {
    const auto columns = static_cast<std::size_t>(matrix.dims[1]);
    Rows result(rows.size(), Numbers(columns));
    for (std::size_t r = 0; r < rows.size(); ++r)
        for (std::size_t k = 0; k < rows[r].size(); ++k)
            for (std::size_t c = 0; c < columns; ++c) result[r][c] += rows[r][k] * matrix.values[k * columns + c];
    return result;
}

// Attention and a layer of GELU, each behind a normalisation that is written out.
TEST(Networks, AttendToTheirRows) {
    constexpr int kRows = 5, kSize = 8;
    const Array keys = noise({kSize, kSize}, 0.6, 1), up = noise({kSize, 16}, 0.6, 2),
                down = noise({16, kSize}, 0.6, 3), bias = noise({16}, 0.3, 4), gain = noise({kSize}, 1, 5);
    Model model({1, kRows, kSize}, {1, kRows, kSize});
    model.constant("keys", keys)
        .constant("up", up)
        .constant("down", down)
        .constant("bias", bias)
        .constant("gain", gain);
    // Empty dims make these single numbers, which ONNX spreads over every element of the other
    // operand.
    model.constant("two", {{}, 1, {2}}).constant("epsilon", {{}, 1, {1e-5}}).constant("root", {{}, 1, {std::sqrt(2.)}});
    model.constant("one", {{}, 1, {1}}).constant("half", {{}, 1, {0.5}});
    // It is called twice, and the prefix `at` keeps the names of its inner results apart, as a
    // graph may give each name only once. The variance divides by the full count, and epsilon is
    // added before the root.
    const auto normalise = [&](const char* in, const std::string& at, const char* out) {
        const std::string mean = at + "mean", off = at + "off", square = at + "square", variance = at + "variance",
                          sum = at + "sum", length = at + "length", unit = at + "unit";
        model.node("ReduceMean", {in}, mean.c_str(), {{"axes", {-1}}}).node("Sub", {in, mean.c_str()}, off.c_str());
        model.node("Pow", {off.c_str(), "two"}, square.c_str());
        model.node("ReduceMean", {square.c_str()}, variance.c_str(), {{"axes", {-1}}});
        model.node("Add", {variance.c_str(), "epsilon"}, sum.c_str()).node("Sqrt", {sum.c_str()}, length.c_str());
        model.node("Div", {off.c_str(), length.c_str()}, unit.c_str()).node("Mul", {unit.c_str(), "gain"}, out);
    };
    normalise("x", "first ", "a");
    // Scores are the rows of `a` times the transposed `k`. They are not scaled before Softmax, and
    // the values that the weights mix are the rows of `a` themselves.
    model.node("MatMul", {"a", "keys"}, "k").node("Transpose", {"k"}, "t", {{"perm", {0, 2, 1}}});
    model.node("MatMul", {"a", "t"}, "scores").node("Softmax", {"scores"}, "weights", {{"axis", {-1}}});
    model.node("MatMul", {"weights", "a"}, "seen").node("Add", {"x", "seen"}, "b");
    normalise("b", "second ", "c");
    model.node("MatMul", {"c", "up"}, "u").node("Add", {"bias", "u"}, "h").node("Div", {"h", "root"}, "scaled");
    // This is GELU as h * (erf(h / sqrt(2)) + 1) * 0.5, spread over single nodes.
    model.node("Erf", {"scaled"}, "erf").node("Add", {"erf", "one"}, "gate").node("Mul", {"h", "gate"}, "twice");
    model.node("Mul", {"twice", "half"}, "gelu").node("MatMul", {"gelu", "down"}, "d").node("Add", {"b", "d"}, "y");

    const Array input = noise({1, kRows, kSize}, 2, 6);
    Rows x(kRows);
    for (std::size_t r = 0; r < kRows; ++r)
        x[r].assign(input.values.begin() + std::ptrdiff_t(r) * kSize,
                    input.values.begin() + std::ptrdiff_t(r + 1) * kSize);
    // Rows are taken by value, so `x` keeps the numbers to which the results are added later.
    const auto normalised = [&](Rows rows) {
        for (Numbers& row : rows) {
            const double mean = std::accumulate(row.begin(), row.end(), 0.) / kSize;
            double variance = 0;
            for (const double value : row) variance += (value - mean) * (value - mean) / kSize;
            for (std::size_t i = 0; i < kSize; ++i)
                row[i] = (row[i] - mean) / std::sqrt(variance + 1e-5) * gain.values[i];
        }
        return rows;
    };
    const Rows a = normalised(x), k = multiply(a, keys);
    // Rows of `x` change within this loop, but `a` and `k` were computed before it, so no row sees
    // another's new values.
    for (std::size_t r = 0; r < kRows; ++r) {
        Numbers weights;
        for (const Numbers& key : k)
            weights.push_back(std::exp(std::inner_product(key.begin(), key.end(), a[r].begin(), 0.)));
        const double all = std::accumulate(weights.begin(), weights.end(), 0.);
        for (std::size_t s = 0; s < kRows; ++s)
            for (std::size_t i = 0; i < kSize; ++i) x[r][i] += weights[s] / all * a[s][i];
    }
    // By now `x` holds what the graph calls `b`, the input plus the attention.
    Rows h = multiply(normalised(x), up);
    for (Numbers& row : h)
        for (std::size_t i = 0; i < row.size(); ++i) {
            // The bias has to be added first, because both factors of the next line use the sum.
            row[i] += bias.values[i];
            row[i] *= 0.5 * (1 + std::erf(row[i] / std::sqrt(2.)));
        }
    const Rows d = multiply(h, down);
    Numbers expected;
    for (std::size_t r = 0; r < kRows; ++r)
        for (std::size_t i = 0; i < kSize; ++i) expected.push_back(x[r][i] + d[r][i]);
    expect_near(model.run(input.values), expected);
}

// An LSTM that reads a sequence both ways.
TEST(Networks, ReadSequences) {
    constexpr std::size_t kSteps = 6, kInputs = 3, kSize = 4, kBatch = 2;
    // 16 rows are four gates of kSize each, for each of the two directions. A bias has 32 numbers:
    // 16 that go with the input and 16 that go with the hidden state.
    const Array w = noise({2, 16, kInputs}, 1, 1), r = noise({2, 16, kSize}, 1, 2), b = noise({2, 32}, 0.5, 3),
                start = noise({2, kBatch, kSize}, 1, 4), x = noise({kSteps, kBatch, kInputs}, 1, 5);
    Model model({kSteps, kBatch, kInputs}, {kSteps, 2, kBatch, kSize});
    model.constant("w", w).constant("r", r).constant("b", b).constant("h", start).constant("c", start);
    // The empty name leaves out the sequence lengths, so all steps are read. `h` and `c` hold the
    // same numbers, which is why `cell` below starts as a copy of `hidden`.
    model.node("LSTM", {"x", "w", "r", "b", "", "h", "c"}, "y", {{"hidden_size", {kSize}}},
               {{"direction", "bidirectional"}});

    Numbers expected(kSteps * 2 * kBatch * kSize);
    const auto sigmoid = [](double value) { return 1 / (1 + std::exp(-value)); };
    for (std::size_t way = 0; way < 2; ++way)
        for (std::size_t n = 0; n < kBatch; ++n) {
            const auto first = start.values.begin() + std::ptrdiff_t((way * kBatch + n) * kSize);
            Numbers hidden(first, first + kSize), cell = hidden;
            for (std::size_t i = 0; i < kSteps; ++i) {
                // The second direction starts at step 5 and goes back to 0, yet its results are
                // stored at the step that was read, not in the order of reading.
                const std::size_t step = way == 0 ? i : kSteps - 1 - i;
                // All gates are computed before the next loop changes `hidden`, since each of them
                // needs the whole state of the step before.
                Numbers gates(4 * kSize);
                for (std::size_t g = 0; g < gates.size(); ++g) {
                    const std::size_t row = way * 16 + g;
                    gates[g] = b.values[way * 32 + g] + b.values[way * 32 + 16 + g];
                    for (std::size_t k = 0; k < kInputs; ++k)
                        gates[g] += w.values[row * kInputs + k] * x.values[(step * kBatch + n) * kInputs + k];
                    for (std::size_t k = 0; k < kSize; ++k) gates[g] += r.values[row * kSize + k] * hidden[k];
                }
                for (std::size_t k = 0; k < kSize; ++k) { // input, output, forget, cell
                    // The new cell has to come first, because the hidden state is taken from it.
                    cell[k] =
                        sigmoid(gates[2 * kSize + k]) * cell[k] + sigmoid(gates[k]) * std::tanh(gates[3 * kSize + k]);
                    hidden[k] = sigmoid(gates[kSize + k]) * std::tanh(cell[k]);
                    // Steps are outermost, then directions, batch and state: step 5, direction 1,
                    // batch 0 starts at (11 * 2 + 0) * 4 = 88 of 96.
                    expected[((step * 2 + way) * kBatch + n) * kSize + k] = hidden[k];
                }
            }
        }
    expect_near(model.run(x.values), expected);
}

} // namespace
} // namespace nyxe::tools
