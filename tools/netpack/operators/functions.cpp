// Functions that no layer computes by itself: quotients, roots and the error function.
#include <cmath>

#include "engine/layers/statistics.h"
#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using Op = KelN_OpType;
using Method = KelN_EltwiseLayer::Method;

Value affine(Node& node, const Operand& x, double factor, double addend) {
    const Array a = single(factor), b = single(addend);
    return scale(node, x.value, x.dims, &a, &b);
}

// All elements in one channel.
Value in_one_channel(Node& node, Value value) {
    const std::uint32_t* shape = node.tensor(value).shape;
    return node.as(value, {1, 1, shape[kN] * shape[kC] * shape[kD] * shape[kH], shape[kW], 1});
}

void needs_range(Node& node) {
    if (node.is_half()) node.refuse("it divides by a value of the run, or takes its root: 16 bits are too few");
    node.needs_floats();
}

} // namespace

// The vector (t, x) over its length is (t/|x|, sign x) when t is tiny. From 1e-15 to 1e19 that is a float's all.
Value reciprocal(Node& node, Value value) {
    needs_range(node);
    const float tiny = 0x1p-62f;
    const KelN_Tensor like = node.tensor(value);
    const Value pair = convolve(node, in_one_channel(node, value), {2, 1, {0, 1}, {tiny, 0}});
    Layer directions = node.layer(Op::NormalizeNN, {pair});
    auto& norm = directions.parameters<KelN_NormalizeNNLayer>();
    norm.epsilon = 0;
    const Value direction = directions.output();
    const std::uint32_t* shape = node.tensor(direction).shape;
    const Dims dims{1, 2, shape[kH], shape[kW]}, one{1, 1, shape[kH], shape[kW]};
    Dims first = dims, second = dims;
    const Value size = cut(node, direction, first, 1, 0, 1), sign = cut(node, direction, second, 1, 1, 2);
    const Value both = combine(node, Method::kProduct, {{size, one}, {sign, one}});
    const Value result = affine(node, {both, one}, 1 / double{tiny}, 0);
    return node.as(result, {like.shape[0], like.shape[1], like.shape[2], like.shape[3], like.shape[4]}, like.layout);
}

namespace {

// The largest of the tangents of 1 / root at the powers of two from `first` to `last`, each eight times the one before.
// `scaled` is x times 2 to the `scale`, which keeps their slopes within what floats hold.
Value largest_tangent(Node& node, Value scaled, int first, int last, int scale) {
    std::vector<float> slopes, addends;
    for (int power = first; power <= last; power += 3) {
        slopes.push_back(static_cast<float>(-0.5 * std::exp2(-1.5 * power - scale)));
        addends.push_back(static_cast<float>(1.5 * std::exp2(-0.5 * power)));
    }
    const Value tangents = convolve(node, scaled, {number(std::ssize(slopes)), 1, slopes, addends});
    Layer largest = node.layer(Op::Reduction, {tangents});
    largest.parameters<KelN_ReductionLayer>().operation = KelN_ReductionLayer::kMaximum;
    largest.parameters<KelN_ReductionLayer>().reduces[1] = 1;
    return largest.output();
}

// The tangents are a third too small at most. Four of Newton's steps do the rest, for all that a float can be.
Value inverse_root(Node& node, const Operand& x) {
    needs_range(node);
    constexpr int kUp = 66, kDown = -80;
    const KelN_Tensor like = node.tensor(x.value);
    const Value all = in_one_channel(node, x.value);
    const std::uint32_t* shape = node.tensor(all).shape;
    const Dims dims{1, 1, shape[kH], shape[kW]};
    const Value small = affine(node, {clamp(node, all, 0, 0x1p60f), dims}, std::exp2(kUp), 0);
    const Value large = affine(node, {all, dims}, std::exp2(kDown), 0);
    const Value start = combine(
        node, Method::kMaximum,
        {{largest_tangent(node, small, -126, 0, kUp), dims}, {largest_tangent(node, large, 3, 129, kDown), dims}});
    Operand guess{
        node.as(start, {like.shape[0], like.shape[1], like.shape[2], like.shape[3], like.shape[4]}, like.layout),
        x.dims};
    for (int step = 0; step < 4; ++step) {
        const Value off = combine(node, Method::kProduct, {guess, x, guess}); // in the order that stays near 1
        guess.value = combine(node, Method::kProduct, {guess, {affine(node, {off, x.dims}, -0.5, 1.5), x.dims}});
    }
    return guess.value;
}

} // namespace

Value square_root(Node& node, const Operand& x) {
    return combine(node, Method::kProduct, {x, {inverse_root(node, x), x.dims}});
}

namespace {

void take_root(Node& node) { node.give(square_root(node, {node.input(0), node.dims(0)})); }

void invert(Node& node) { node.give(reciprocal(node, node.input(0))); }

void divide(Node& node) {
    if (const Array* divisor = node.constant(1); divisor != nullptr && node.dims(0) == node.output_dims()) {
        Array factor = *divisor;
        for (double& value : factor.values) value = 1 / value;
        return node.give(scale(node, node.input(0), node.dims(0), &factor, nullptr));
    }
    const Operand inverse{reciprocal(node, node.input(1)), node.dims(1)};
    if (const Array* known = node.constant(0); known != nullptr && node.dims(1) == node.output_dims())
        return node.give(scale(node, inverse.value, inverse.dims, known, nullptr));
    node.give(combine(node, Method::kProduct, {{node.input(0), node.dims(0)}, inverse}));
}

void power(Node& node) {
    const Array& exponent = node.known(1, "exponent");
    const double n = exponent.values.empty() ? 0 : exponent.values[0];
    const Operand x{node.input(0), node.dims(0)};
    if (exponent.values.size() != 1) node.refuse("its exponents differ");
    if (n == 1) return node.give(x.value);
    if (n == -1) return node.give(reciprocal(node, x.value));
    if (n == 0.5) return node.give(square_root(node, x));
    if (n == -0.5) return node.give(inverse_root(node, x));
    if (n != std::floor(n) || n < 2 || n > 8) node.refuse("no layers compute the exponent " + std::to_string(n));
    node.give(combine(node, Method::kProduct, std::vector<Operand>(static_cast<std::size_t>(n), x)));
}

// tanh(x P(x^2)), wrong by 3e-6 at most. From 4 on it is 1.
void error_function(Node& node) {
    constexpr double kFactors[] = {3.224418236774662e-05, -0.00041513881431486793, -0.0004968223100028195,
                                   0.10293292969361423, 1.1283581680932953};
    node.needs_floats();
    const Dims& dims = node.dims(0);
    const Operand x{clamp(node, node.input(0), -4, 4), dims};
    const Operand square{combine(node, Method::kProduct, {x, x}), dims};
    Operand sum{affine(node, square, kFactors[0], kFactors[1]), dims};
    for (std::size_t i = 2; i < std::size(kFactors); ++i)
        sum.value = affine(node, {combine(node, Method::kProduct, {sum, square}), dims}, 1, kFactors[i]);
    const Value inner = combine(node, Method::kProduct, {sum, x});
    node.give(node.layer(Op::TanH, {four_dimensions(node, inner)}).output());
}

constexpr Operator kOperators[] = {
    {"Div", divide}, {"Erf", error_function}, {"Pow", power}, {"Reciprocal", invert}, {"Sqrt", take_root},
};

} // namespace

constinit const Operators kFunctionOperators{kOperators};

} // namespace nyxe::tools
