#include "engine/layers/elementwise.h"

#include <cmath>

#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using Op = KelN_OpType;

constexpr std::uint32_t kPerChannel = 2; // layout of constants
constexpr float kNoBound = 3.4028235e38f;

Array single(double value) { return {{}, 1, {value}}; }

template <Op type> void curve(Node& node) {
    node.give(node.layer(type, {four_dimensions(node, node.input(0))}).output());
}

void add_channels(Layer& layer, const std::vector<float>& values) {
    TensorForm form;
    form.layout = kPerChannel;
    form.shape = {1, static_cast<std::uint32_t>(values.size()), 1, 1, 1};
    layer.constant(form, values.data());
}

void slope(Node& node, const std::vector<float>& slopes) {
    const Value value = four_dimensions(node, node.input(0));
    const std::uint32_t channels = node.tensor(value).shape[kC];
    Layer layer = node.layer(Op::PReLU, {value});
    add_channels(layer, slopes.size() == 1 ? std::vector<float>(channels, slopes[0]) : slopes);
    node.give(layer.output());
}

void leaky_relu(Node& node) { slope(node, {node.real("alpha", 0.01f)}); }
void absolute(Node& node) { slope(node, {-1}); }

void prelu(Node& node) {
    const Array& slopes = node.known(1, "slopes");
    const Dims& dims = node.dims(0);
    const bool by_channel = dims.size() == 4 && slopes.dims.size() == 3 && slopes.dims[0] == dims[1];
    if (slopes.values.size() != 1 && (!by_channel || slopes.values.size() != static_cast<std::size_t>(dims[1])))
        node.refuse("its slopes differ within a channel");
    slope(node, slopes.floats());
}

void hard_sigmoid(Node& node) {
    Layer layer = node.layer(Op::HardSigmoid, {four_dimensions(node, node.input(0))});
    layer.parameters<KelN_HardSigmoidLayer>().slope = node.real("alpha", 0.2f);
    layer.parameters<KelN_HardSigmoidLayer>().offset = node.real("beta", 0.5f);
    node.give(layer.output());
}

void clip(Node& node) {
    const auto bound = [&](std::size_t input, const char* name, float otherwise) {
        return node.has(input) ? node.known(input, "bounds").floats().at(0) : node.real(name, otherwise);
    };
    const float low = bound(1, "min", -kNoBound), high = bound(2, "max", kNoBound);
    const Value value = four_dimensions(node, node.input(0));
    const std::uint32_t channels = node.tensor(value).shape[kC];
    Layer layer = node.layer(Op::Clamp, {value});
    add_channels(layer, std::vector<float>(channels, high));
    add_channels(layer, std::vector<float>(channels, low));
    node.give(layer.output());
}

// Values of the output's number of dimensions, so that they line up as ONNX wants it. The one with the largest batch
// comes first.
std::vector<Value> operands(Node& node, const std::vector<std::size_t>& inputs) {
    const std::size_t rank = node.output_dims().size();
    std::vector<Value> values;
    for (const std::size_t i : inputs) {
        Dims dims = node.dims(i);
        dims.insert(dims.begin(), rank - dims.size(), 1);
        const TensorForm form = form_of(dims);
        const Value value = node.as(node.input(i), form.shape, form.layout);
        const bool larger = !values.empty() && form.shape[kN] > node.tensor(values[0]).shape[kN];
        values.insert(larger ? values.begin() : values.end(), value);
    }
    return values;
}

std::vector<std::size_t> all_inputs(const Node& node) {
    std::vector<std::size_t> all(node.inputs());
    std::iota(all.begin(), all.end(), 0);
    return all;
}

Value combine(Node& node, KelN_EltwiseLayer::Method method, const std::vector<Value>& values, bool is_last) {
    if (values.size() == 1) return values[0];
    const KelN_Tensor& first = node.tensor(values[0]);
    const std::uint32_t layout = first.layout;
    TensorForm form;
    form.layout = layout;
    Layer layer = node.layer(Op::Eltwise, values, 1, form);
    layer.parameters<KelN_EltwiseLayer>().method = method;
    const Value out = layer.output();
    if (!is_last) return out;
    const std::size_t rank = node.output_dims().size();
    const Fused activation =
        node.take_activation(node.tensor(out).shape[kC], rank == 5 ? 1 : rank - std::min<std::size_t>(rank, 3));
    layer.parameters<KelN_EltwiseLayer>().activation = activation.code;
    if (!activation.slopes.empty()) add_channels(layer, activation.slopes);
    return out;
}

// The operand that is known now, if there is one, goes into a Scale.
template <KelN_EltwiseLayer::Method method> void combine_all(Node& node) {
    for (std::size_t i = 0; i < 2 && node.inputs() == 2; ++i)
        if (const Array* known = node.constant(i); known != nullptr && method != KelN_EltwiseLayer::kMaximum) {
            const bool adds = method == KelN_EltwiseLayer::kSum;
            return node.give(
                scale(node, node.input(1 - i), node.dims(1 - i), adds ? nullptr : known, adds ? known : nullptr));
        }
    node.give(combine(node, method, operands(node, all_inputs(node)), true));
}

Value times(Node& node, Value value, double factor) {
    const Array array = single(factor);
    return scale(node, value, node.output_dims(), &array, nullptr);
}

void negate(Node& node) { node.give(times(node, node.input(0), -1)); }

void subtract(Node& node) {
    const Array minus = single(-1);
    if (const Array* known = node.constant(1)) {
        Array negative = *known;
        for (double& value : negative.values) value = -value;
        return node.give(scale(node, node.input(0), node.dims(0), nullptr, &negative));
    }
    if (const Array* known = node.constant(0))
        return node.give(scale(node, node.input(1), node.dims(1), &minus, known));
    const Value second = scale(node, node.input(1), node.dims(1), &minus, nullptr);
    std::vector<Value> both = operands(node, {0});
    Dims dims = node.dims(1);
    dims.insert(dims.begin(), node.output_dims().size() - dims.size(), 1);
    const TensorForm form = form_of(dims);
    const Value lined_up = node.as(second, form.shape, form.layout);
    both.insert(form.shape[kN] > node.tensor(both[0]).shape[kN] ? both.begin() : both.end(), lined_up);
    node.give(combine(node, KelN_EltwiseLayer::kSum, both, true));
}

void divide(Node& node) {
    Array reciprocal = node.known(1, "divisor");
    for (double& value : reciprocal.values) value = 1 / value;
    node.give(scale(node, node.input(0), node.dims(0), &reciprocal, nullptr));
}

void mean(Node& node) {
    const Value sum = combine(node, KelN_EltwiseLayer::kSum, operands(node, all_inputs(node)), false);
    node.give(node.inputs() == 1 ? sum : times(node, sum, 1.0 / static_cast<double>(node.inputs())));
}

// -max(-a, -b)
void minimum(Node& node) {
    std::vector<Value> values = operands(node, all_inputs(node));
    if (values.size() == 1) return node.give(values[0]);
    const Array minus = single(-1);
    for (std::size_t i = 0; i < values.size(); ++i) {
        const KelN_Tensor& tensor = node.tensor(values[i]);
        const Dims dims{tensor.shape[kN], tensor.shape[kC], tensor.shape[kH], tensor.shape[kW]};
        values[i] = scale(node, values[i], dims, &minus, nullptr);
    }
    node.give(times(node, combine(node, KelN_EltwiseLayer::kMaximum, values, false), -1));
}

void power(Node& node) {
    const Array& exponent = node.known(1, "exponent");
    const double n = exponent.values.empty() ? 0 : exponent.values[0];
    if (exponent.values.size() != 1 || (n != 2 && n != 3)) node.refuse("only squares and cubes can be computed");
    const std::vector<Value> same(static_cast<std::size_t>(n), node.input(0));
    node.give(combine(node, KelN_EltwiseLayer::kProduct, same, true));
}

void batch_normalisation(Node& node) {
    if (node.integer("training_mode", 0) != 0) node.refuse("it is set to training");
    const Array &factor = node.known(1, "scale"), &addend = node.known(2, "bias"), &average = node.known(3, "mean"),
                &variance = node.known(4, "variance");
    // One value for each place on axis 1.
    Dims dims{static_cast<std::int64_t>(factor.values.size())};
    dims.insert(dims.end(), node.dims(0).size() - 2, 1);
    Array factors{dims, 1, {}}, addends{dims, 1, {}};
    const double epsilon = node.real("epsilon", 1e-5f);
    for (std::size_t c = 0; c < factor.values.size(); ++c) {
        factors.values.push_back(factor.values[c] / std::sqrt(variance.values.at(c) + epsilon));
        addends.values.push_back(addend.values.at(c) - average.values.at(c) * factors.values[c]);
    }
    node.give(scale(node, node.input(0), node.dims(0), &factors, &addends));
}

// Scales and zero points belong to one axis of the value, or to all of it.
Array along_axis(const Node& node, std::size_t input) {
    if (!node.has(input)) return single(0);
    Array array = node.known(input, "scale and zero point");
    if (array.values.size() == 1) return single(array.values[0]);
    const std::size_t rank = node.dims(0).size();
    array.dims.insert(array.dims.end(), rank - 1 - axis_of(node, node.integer("axis", 1), rank), 1);
    return array;
}

void dequantize(Node& node) {
    const Array factor = along_axis(node, 1);
    Array addend = along_axis(node, 2);
    if (addend.values.size() == 1)
        addend = {factor.dims, 1, std::vector<double>(factor.values.size(), addend.values[0])};
    for (std::size_t i = 0; i < addend.values.size(); ++i) addend.values[i] *= -factor.values.at(i);
    node.give(scale(node, node.input(0), node.dims(0), &factor, &addend));
}

// The net's output layer cuts the fraction off and keeps the bytes within their range.
void quantize(Node& node) {
    if (!node.leaves_net()) node.refuse("bytes are made at the net's end only");
    if (node.has(2) && node.known(2, "zero point").type != onnx::TensorProto::UINT8)
        node.refuse("its bytes have a sign");
    Array factor = along_axis(node, 1), addend = along_axis(node, 2);
    for (double& value : factor.values) value = 1 / value;
    for (double& value : addend.values) value += 0.5;
    node.give(scale(node, node.input(0), node.dims(0), &factor, &addend));
}

constexpr Operator kOperators[] = {
    {"Abs", absolute},
    {"Add", combine_all<KelN_EltwiseLayer::kSum>},
    {"BatchNormalization", batch_normalisation},
    {"Clip", clip},
    {"DequantizeLinear", dequantize},
    {"Div", divide},
    {"HardSigmoid", hard_sigmoid},
    {"HardSwish", curve<Op::HardSwish>},
    {"LeakyRelu", leaky_relu},
    {"Max", combine_all<KelN_EltwiseLayer::kMaximum>},
    {"Mean", mean},
    {"Min", minimum},
    {"Mul", combine_all<KelN_EltwiseLayer::kProduct>},
    {"Neg", negate},
    {"PRelu", prelu},
    {"Pow", power},
    {"QuantizeLinear", quantize},
    {"Relu", curve<Op::ReLU>},
    {"Sigmoid", curve<Op::Sigmoid>},
    {"Sub", subtract},
    {"Sum", combine_all<KelN_EltwiseLayer::kSum>},
    {"Tanh", curve<Op::TanH>},
};

} // namespace

constinit const Operators kElementwiseOperators{kOperators};

} // namespace nyxe::tools
