/*
 * Runs layers that work element by element through OpenCL. Three builders return lists of cases,
 * each a layer with its inputs, constants and parameters, and the instantiations at the end hand
 * those lists to the GpuOperator suite. Some cases also carry a lambda that computes the expected
 * values in plain C++; it is called after its builder has returned, so it must not refer to the
 * builder's locals. A separate test feeds NaN and infinities to a few layers and compares
 * processor and OpenCL itself.
 */
#include "engine/layers/elementwise.h"

#include "gpu_operator.h"

namespace nyxe::engine::testing {
namespace {

const Floats kInput({2, 5, 7, 19}, noise);

Case unary(const char* name, Op type) {
    Case one{name, OneLayer(type)};
    one.layer.input(kInput);
    return one;
}

Case unary(const char* name, Op type, float (*function)(float)) {
    Case one = unary(name, type);
    // The function pointer is copied because the lambda outlives this call; kInput has static
    // storage and needs no capture.
    one.expected = [function] { return made({2, 5, 7, 19}, [&](Index i) { return function(at(kInput, i)); }); };
    return one;
}

std::vector<Case> curves() {
    std::vector<Case> all = {
        unary("sigmoid", Op::Sigmoid),
        unary("tanh", Op::TanH),
        unary("hardswish", Op::HardSwish),
        unary("relu", Op::ReLU),
        unary("relu6", Op::ReLU6),
        unary("softplus", Op::Op49, [](float x) { return std::log1p(std::exp(x)); }),
        unary("elu", Op::ELU, [](float x) { return x > 0 ? x : 0.5f * std::expm1(x); }),
    };
    // ELU must stay last in the list above, since back() picks the case that gets this word. The
    // 0.5 matches the factor in its lambda, where -1 gives 0.5 * (exp(-1) - 1), about -0.316.
    reinterpret_cast<float*>(&all.back().layer.parameters<std::uint32_t>())[8] = 0.5f;

    Case prelu = unary("relu_with_slopes", Op::PReLU);
    prelu.layer.constant(Floats({5}, noise));
    // One slope serves all five channels: a positive input passes unchanged, and any other is
    // multiplied by noise(0), the constant's single value.
    Case one_slope = unary("relu_with_one_slope", Op::PReLU);
    one_slope.layer.constant(Floats({1}, noise));
    one_slope.expected = [] {
        return made({2, 5, 7, 19}, [&](Index i) { return at(kInput, i) * (at(kInput, i) > 0 ? 1 : noise(0)); });
    };

    TensorForm by_channel;
    by_channel.layout = 2;
    Case clamp = unary("clamp", Op::Clamp);
    // Upper limits come first, lower ones second. Channel 4 is held between -0.4 and 0.4, while
    // both limits of channel 0 are zero and flatten it.
    clamp.layer.constant(Floats({5}, [](std::size_t i) { return 0.1f * static_cast<float>(i); }), by_channel)
        .constant(Floats({5}, [](std::size_t i) { return -0.1f * static_cast<float>(i); }), by_channel);
    Case scale = unary("scale", Op::Scale);
    scale.layer.constant(Floats({5}, noise), by_channel).constant(Floats({5}, noise), by_channel);
    Case by_element = unary("scale_by_element", Op::Scale);
    by_element.layer.constant(kInput).constant(kInput);
    Case without_bias = unary("scale_without_bias", Op::Scale);
    without_bias.layer.constant(Floats({5}, noise), by_channel);
    Case hard_sigmoid = unary("hardsigmoid", Op::HardSigmoid);
    hard_sigmoid.layer.parameters<KelN_HardSigmoidLayer>().slope = 0.75f;
    hard_sigmoid.layer.parameters<KelN_HardSigmoidLayer>().offset = 0.5f;
    all.insert(all.end(), {prelu, one_slope, clamp, scale, by_element, without_bias, hard_sigmoid});
    for (const std::uint32_t environment : {701, 823}) {
        all.push_back(scale);
        all.back().name += "_by_" + std::to_string(environment);
        all.back().layer.by(environment);
    }
    return all;
}

std::vector<Case> functions() {
    // A row's position is the code written into the layer's parameters below: abs is 0, power is
    // 5, round is 12. Reordering rows would pair a layer with the wrong reference function.
    constexpr struct {
        const char* name;
        float (*function)(float);
    } kFunctions[] = {
        {"abs", [](float x) { return std::abs(x); }},        {"sqrt", [](float x) { return std::sqrt(x); }},
        {"rsqrt", [](float x) { return 1 / std::sqrt(x); }}, {"square", [](float x) { return x * x; }},
        {"exp", [](float x) { return std::exp(x); }},        {"power", [](float x) { return std::pow(x, 1.5f); }},
        {"reciprocal", [](float x) { return 1 / x; }},       {"log", [](float x) { return std::log(x); }},
        {"sin", [](float x) { return std::sin(x); }},        {"cos", [](float x) { return std::cos(x); }},
        {"floor", [](float x) { return std::floor(x); }},    {"ceil", [](float x) { return std::ceil(x); }},
        {"round", [](float x) { return std::rint(x); }},
    };
    std::vector<Case> all;
    // Steps of an eighth, which 16 bits hold, and none in the middle between whole numbers.
    const Floats input({1, 1, 3, 19},
                       [](std::size_t i) { return 0.125f * static_cast<float>(i % 16 + i / 16 + 1) + 0.0625f; });
    // The inputs run from 0.1875 to 2.3125, so the logarithm, the roots and the reciprocals never
    // meet zero or a negative number.
    for (std::uint32_t code = 0; code < std::size(kFunctions); ++code) {
        Case one{std::string("math_function_") + kFunctions[code].name, OneLayer(Op::MathFunction)};
        one.layer.input(input);
        auto* words = &one.layer.parameters<std::uint32_t>();
        words[8] = code;
        reinterpret_cast<float*>(words)[9] = 1.5f;
        const auto function = kFunctions[code].function;
        // Capturing by copy matters, as input and function are locals that are gone when the
        // lambda is called.
        one.expected = [=] { return made({1, 1, 3, 19}, [&](Index i) { return function(at(input, i)); }); };
        all.push_back(one);
    }
    return all;
}

std::vector<Case> combinations() {
    std::vector<Case> all;
    const auto add = [&](const char* name, std::uint32_t method, std::vector<Floats> inputs,
                         std::uint32_t activation = 0) {
        Case one{std::string("eltwise_") + name, OneLayer(Op::Eltwise)};
        for (const Floats& input : inputs) one.layer.input(input);
        auto& layer = one.layer.parameters<KelN_EltwiseLayer>();
        layer.method = method;
        layer.activation = activation;
        all.push_back(one);
    };
    // A dimension of 1 is stretched to the matrix's size: vector has one value for each 7 by 19
    // plane, and row has 19 values for each of the two batches.
    const Floats vector({2, 5, 1, 1}, noise), scalar({1, 1, 1, 1}, positive), row({2, 1, 1, 19}, noise);
    add("matrix_matrix_sum", KelN_EltwiseLayer::kSum, {kInput, kInput}, 1);
    add("matrix_matrix_product", KelN_EltwiseLayer::kProduct, {kInput, kInput});
    add("matrix_matrix_maximum", KelN_EltwiseLayer::kMaximum, {kInput, Floats({2, 5, 7, 19}, positive)}, 2);
    add("matrix_vector", KelN_EltwiseLayer::kSum, {kInput, vector});
    add("vector_matrix", KelN_EltwiseLayer::kProduct, {vector, kInput});
    add("matrix_scalar", KelN_EltwiseLayer::kProduct, {kInput, scalar});
    add("matrix_row", KelN_EltwiseLayer::kSum, {kInput, row});
    add("of_four", KelN_EltwiseLayer::kSum, {kInput, vector, kInput, row}, 1);

    // Remainders by 3 and by 2 agree at i = 0 and 1 and differ at 2 to 5, then repeat, so both
    // outcomes occur.
    Case equal{"equal_select", OneLayer(Op::EqualSelect)};
    equal.layer.input(Floats({1, 2, 5, 19}, [](std::size_t i) { return i % 3; }))
        .input(Floats({1, 2, 5, 19}, [](std::size_t i) { return i % 2; }));
    all.push_back(equal);
    return all;
}

// What is no number must not come out as a large one.
TEST(GpuActivations, TreatExtremesAsTheProcessorDoes) {
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    const Floats input({1, 1, 1, 6}, {std::nanf(""), -kInfinity, kInfinity, -1, 0, 7});
    const auto with = [&](Op type) { return OneLayer(type).input(input); };
    OneLayer fused = with(Op::Scale);
    // A multiplier of 1 without an offset leaves the values alone, so the result shows what the
    // activation inside the layer does with them.
    fused.constant(Floats({1}, {1}), {.layout = 2}).parameters<KelN_ScaleLayer>().activation = 1;
    OneLayer clamp = with(Op::Clamp);
    clamp.constant(Floats({1}, {3}), {.layout = 2}).constant(Floats({1}, {-3}), {.layout = 2});
    OneLayer hard_sigmoid = with(Op::HardSigmoid);
    hard_sigmoid.parameters<KelN_HardSigmoidLayer>().slope = 0.25f;
    // A maximum built on a comparison can treat NaN differently depending on which operand holds
    // it, so the input is tried on both sides of the twos.
    OneLayer first = with(Op::Eltwise), second(Op::Eltwise);
    const Floats twos({1, 1, 1, 6}, [](std::size_t) { return 2; });
    first.input(twos).parameters<KelN_EltwiseLayer>().method = KelN_EltwiseLayer::kMaximum;
    second.input(twos).input(input).parameters<KelN_EltwiseLayer>().method = KelN_EltwiseLayer::kMaximum;
    for (OneLayer layer : {with(Op::ReLU), with(Op::ReLU6), fused, clamp, hard_sigmoid, first, second}) {
        const Floats expected = layer.run(), result = layer.on(kRunnerOpenCl).run();
        // NaN compares unequal even to itself, so index 0 needs isnan on both sides; the other
        // five values must match exactly, infinities included.
        EXPECT_TRUE(std::isnan(expected.data[0]) && std::isnan(result.data[0])) << result.data[0];
        for (std::size_t i = 1; i < input.data.size(); ++i) EXPECT_EQ(result.data[i], expected.data[i]);
    }
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Curves, GpuOperator, ::testing::ValuesIn(curves()), name_of);
INSTANTIATE_TEST_SUITE_P(Functions, GpuOperator, ::testing::ValuesIn(functions()), name_of);
INSTANTIATE_TEST_SUITE_P(Combinations, GpuOperator, ::testing::ValuesIn(combinations()), name_of);

} // namespace nyxe::engine::testing
