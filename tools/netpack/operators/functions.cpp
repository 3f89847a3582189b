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

} // namespace

// The vector (t, x) over its length is (t/|x|, sign x) when t is tiny.
Value reciprocal(Node& node, Value value) {
    if (node.is_half()) node.refuse("it divides by a value of the run, for which 16 bits are too few");
    node.needs_floats();
    const float tiny = 0x1p-50f;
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

// The tangents of the root at all powers of two: their smallest value is 1.5 % above it at most. Two of Newton's steps
// towards 1 / root do the rest.
Value inverse_root(Node& node, const Operand& x) {
    std::vector<float> factors, addends;
    for (int power = -40; power <= 40; ++power) {
        const double root = std::exp2(power / 2.);
        factors.push_back(static_cast<float>(-0.5 / root));
        addends.push_back(static_cast<float>(-0.5 * root));
    }
    const Value tangents =
        convolve(node, in_one_channel(node, x.value), {number(std::ssize(factors)), 1, factors, addends});
    Layer largest = node.layer(Op::Reduction, {tangents});
    largest.parameters<KelN_ReductionLayer>().operation = KelN_ReductionLayer::kMaximum;
    largest.parameters<KelN_ReductionLayer>().reduces[1] = 1;
    const KelN_Tensor like = node.tensor(x.value);
    const Value start = node.as(
        largest.output(), {like.shape[0], like.shape[1], like.shape[2], like.shape[3], like.shape[4]}, like.layout);
    Operand guess{affine(node, {reciprocal(node, start), x.dims}, -1, 0), x.dims};
    for (int step = 0; step < 2; ++step) {
        const Value off = combine(node, Method::kProduct, {guess, guess, x});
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
