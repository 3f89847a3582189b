/*
 * Turns operators that work number by number into layers. Values of the run meet in `add_eltwise`,
 * and `give_combined` adds the activation that follows; a suitable constant beside a value goes
 * into `scale` or `clamp` instead. Several operators are put together from others: a difference is
 * a sum with a negated operand, a minimum a negated maximum, Abs a slope of -1, and rounding two
 * additions. `clamp` and `combine` stand outside the anonymous namespace and return a value
 * without giving it as the node's result.
 */
#include "engine/layers/elementwise.h"

#include <cmath>

#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using Op = KelN_OpType;

constexpr std::uint32_t kPerChannel = 2; // layout of constants

template <Op type> void curve(Node& node) {
    node.give(node.layer(type, {four_dimensions(node, node.input(0))}).output());
}

void add_channels(Layer& layer, const std::vector<float>& values) {
    TensorForm form;
    form.layout = kPerChannel;
    form.shape = {1, static_cast<std::uint32_t>(values.size()), 1, 1, 1};
    layer.constant(form, values.data());
}

// Numbers below zero are multiplied by the slope, others pass unchanged. `slopes` holds one number
// for all channels or one for each.
void slope(Node& node, const std::vector<float>& slopes) {
    const Value value = four_dimensions(node, node.input(0));
    const std::uint32_t channels = node.tensor(value).shape[kC];
    Layer layer = node.layer(Op::PReLU, {value});
    // The layer gets a slope for each channel, so a single one is repeated.
    add_channels(layer, slopes.size() == 1 ? std::vector<float>(channels, slopes[0]) : slopes);
    node.give(layer.output());
}

void leaky_relu(Node& node) { slope(node, {node.real("alpha", 0.01f)}); }
// Below zero x becomes -x: -3 gives 3.
void absolute(Node& node) { slope(node, {-1}); }

void prelu(Node& node) {
    const Array& slopes = node.known(1, "slopes");
    const Dims& dims = node.dims(0);
    // ONNX lines slopes up with the last axes, so the first of three falls on axis 1 of four. The
    // count below then makes sure that the other two are 1: for a value of {1, 8, 4, 4}, slopes of
    // {8, 1, 1} pass and {8, 4, 4} are refused.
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
    // A bound may be an input or an attribute, depending on the operator set; the input goes
    // first. One that is absent becomes kNoBound with its sign, so the clamp has no effect on that
    // side.
    const auto bound = [&](std::size_t input, const char* name, float otherwise) {
        return node.has(input) ? node.known(input, "bounds").floats().at(0) : node.real(name, otherwise);
    };
    node.give(clamp(node, node.input(0), bound(1, "min", -kNoBound), bound(2, "max", kNoBound)));
}

std::vector<Operand> all_inputs(Node& node) {
    std::vector<Operand> all;
    for (std::size_t i = 0; i < node.inputs(); ++i) all.push_back({node.input(i), node.dims(i)});
    return all;
}

// Values of one number of dimensions, so that they line up as ONNX wants it. The one with the largest batch comes
// first.
Layer add_eltwise(Node& node, KelN_EltwiseLayer::Method method, const std::vector<Operand>& operands) {
    std::size_t rank = 0;
    for (const Operand& operand : operands) rank = std::max(rank, operand.dims.size());
    std::vector<Value> values;
    for (const Operand& operand : operands) {
        // Beyond five dimensions the operands are accepted only if their shapes are equal, so that
        // nothing has to be repeated.
        if (rank > 5 && operand.dims != operands[0].dims) node.refuse("it repeats one of more than five dimensions");
        Dims dims = operand.dims;
        // ONNX aligns shapes at their last axes: {8, 1, 1} beside {2, 8, 4, 4} becomes {1, 8, 1,
        // 1}.
        dims.insert(dims.begin(), rank - dims.size(), 1);
        const TensorForm form = form_of(dims);
        const Value value = node.as(operand.value, form.shape, form.layout);
        // Only a strictly larger batch moves to the front. This changes the order of the operands,
        // which sum, product and maximum allow; `subtract` therefore negates its operand before it
        // comes here.
        const bool larger = !values.empty() && form.shape[kN] > node.tensor(values[0]).shape[kN];
        values.insert(larger ? values.begin() : values.end(), value);
    }
    TensorForm form;
    form.layout = node.tensor(values[0]).layout;
    Layer layer = node.layer(Op::Eltwise, values, 1, form);
    layer.parameters<KelN_EltwiseLayer>().method = method;
    return layer;
}

// The node's result, with the activation that follows.
void give_combined(Node& node, KelN_EltwiseLayer::Method method, const std::vector<Operand>& operands) {
    // A sum or maximum of one input is that input and needs no layer.
    if (operands.size() == 1) return node.give(operands[0].value);
    Layer layer = add_eltwise(node, method, operands);
    const Value out = layer.output();
    const std::size_t rank = node.output_dims().size();
    // The activation depends on the output's channels, so the layer is added first and its
    // parameters are completed afterwards. The second argument comes to 1 for four or five
    // dimensions and to 0 for three or fewer.
    const Fused activation =
        node.take_activation(node.tensor(out).shape[kC], rank == 5 ? 1 : rank - std::min<std::size_t>(rank, 3));
    layer.parameters<KelN_EltwiseLayer>().activation = activation.code;
    if (!activation.slopes.empty()) add_channels(layer, activation.slopes);
    node.give(out);
}

// The input that is known now, if there is one beside a value, goes into a Scale.
template <KelN_EltwiseLayer::Method method> void combine_all(Node& node) {
    // Either side may be the constant. The value must already have the output's shape: {1, 8, 1,
    // 1} plus a constant of {1, 8, 4, 4} would have to grow, so it goes to the general way below,
    // as do two constants.
    for (std::size_t i = 0; i < 2 && node.inputs() == 2; ++i)
        if (const Array* known = node.constant(i); known != nullptr && node.constant(1 - i) == nullptr &&
                                                   node.dims(1 - i).size() >= known->dims.size() &&
                                                   node.dims(1 - i) == node.output_dims()) {
            const bool adds = method == KelN_EltwiseLayer::kSum;
            return node.give(
                scale(node, node.input(1 - i), node.dims(1 - i), adds ? nullptr : known, adds ? known : nullptr));
        }
    give_combined(node, method, all_inputs(node));
}

Value times(Node& node, const Operand& operand, double factor) {
    const Array array = single(factor);
    return scale(node, operand.value, operand.dims, &array, nullptr);
}

void negate(Node& node) { node.give(times(node, {node.input(0), node.dims(0)}, -1)); }

void subtract(Node& node) {
    const Array minus = single(-1);
    // x - c is x + (-c), so the negated constant becomes the addend.
    if (const Array* known = node.constant(1); known != nullptr && node.dims(0) == node.output_dims()) {
        Array negative = *known;
        for (double& value : negative.values) value = -value;
        return node.give(scale(node, node.input(0), node.dims(0), nullptr, &negative));
    }
    // c - x is x * -1 + c, with both numbers in one Scale.
    if (const Array* known = node.constant(0); known != nullptr && node.dims(1) == node.output_dims())
        return node.give(scale(node, node.input(1), node.dims(1), &minus, known));
    std::vector<Operand> both = all_inputs(node);
    // Neither shortcut applies: a - b becomes a + b * -1, at the price of one more layer.
    both[1].value = times(node, both[1], -1);
    give_combined(node, KelN_EltwiseLayer::kSum, both);
}

void mean(Node& node) {
    const std::vector<Operand> all = all_inputs(node);
    if (all.size() == 1) return node.give(all[0].value);
    // `combine` rather than `give_combined`: an activation folded into the sum would act before
    // the division.
    const Value sum = combine(node, KelN_EltwiseLayer::kSum, all);
    node.give(times(node, {sum, node.output_dims()}, 1.0 / static_cast<double>(all.size())));
}

// The largest or smallest of the inputs; the latter is -max(-a, -b). A single number is a bound.
template <int sign> void extreme(Node& node) {
    for (std::size_t i = 0; i < 2 && node.inputs() == 2; ++i)
        if (const Array* known = node.constant(i);
            known != nullptr && known->values.size() == 1 && node.dims(1 - i) == node.output_dims()) {
            // max(x, 3) is x clamped from 3 upwards, min(x, 3) is x clamped up to 3.
            const float bound = known->floats()[0];
            return node.give(clamp(node, node.input(1 - i), sign > 0 ? bound : -kNoBound, sign > 0 ? kNoBound : bound));
        }
    std::vector<Operand> all = all_inputs(node);
    // Only the maximum may take the activation that follows. For the minimum it would act before
    // the last change of sign: min(2, 5) comes as -max(-2, -5).
    if (sign > 0 || all.size() == 1) return give_combined(node, KelN_EltwiseLayer::kMaximum, all);
    for (Operand& operand : all) operand.value = times(node, operand, -1);
    node.give(times(node, {combine(node, KelN_EltwiseLayer::kMaximum, all), node.output_dims()}, -1));
}

void batch_normalisation(Node& node) {
    if (node.integer("training_mode", 0) != 0) node.refuse("it is set to training");
    const Array &factor = node.known(1, "scale"), &addend = node.known(2, "bias"), &average = node.known(3, "mean"),
                &variance = node.known(4, "variance");
    // One value for each place on axis 1.
    Dims dims{static_cast<std::int64_t>(factor.values.size())};
    // Ones for the axes behind the channels, so that 8 factors for a value of {1, 8, 4, 4} have
    // the shape {8, 1, 1} and fall on axis 1.
    dims.insert(dims.end(), node.dims(0).size() - 2, 1);
    Array factors{dims, 1, {}}, addends{dims, 1, {}};
    const double epsilon = node.real("epsilon", 1e-5f);
    for (std::size_t c = 0; c < factor.values.size(); ++c) {
        // (x - mean) / sqrt(variance + epsilon) * scale + bias, written as x * factor + addend.
        // Leaving epsilon aside, scale 2, variance 4, mean 3 and bias 1 give factor 1 and addend
        // -2, so 5 becomes 3. The addend uses the factor just computed, hence the order.
        factors.values.push_back(factor.values[c] / std::sqrt(variance.values.at(c) + epsilon));
        addends.values.push_back(addend.values.at(c) - average.values.at(c) * factors.values[c]);
    }
    node.give(scale(node, node.input(0), node.dims(0), &factors, &addends));
}

// Scales and zero points belong to one axis of the value, or to all of it.
Array along_axis(const Node& node, std::size_t input) {
    // A zero point that is left out counts as 0.
    if (!node.has(input)) return single(0);
    Array array = node.known(input, "scale and zero point");
    if (array.values.size() == 1) return single(array.values[0]);
    const std::size_t rank = node.dims(0).size();
    // Ones for the axes behind the chosen one: 8 scales on axis 1 of four dimensions get the shape
    // {8, 1, 1}.
    array.dims.insert(array.dims.end(), rank - 1 - axis_of(node, node.integer("axis", 1), rank), 1);
    return array;
}

void dequantize(Node& node) {
    const Array factor = along_axis(node, 1);
    Array addend = along_axis(node, 2);
    // A single zero point is repeated in the shape of the scales, since its product with each
    // scale may differ.
    if (addend.values.size() == 1)
        addend = {factor.dims, 1, std::vector<double>(factor.values.size(), addend.values[0])};
    // (x - zero) * scale is x * scale - zero * scale: with scale 0.5 and zero point 10 the addend
    // is -5, and 14 becomes 7 - 5 = 2.
    for (std::size_t i = 0; i < addend.values.size(); ++i) addend.values[i] *= -factor.values.at(i);
    node.give(scale(node, node.input(0), node.dims(0), &factor, &addend));
}

// Whole numbers within the range of bytes, which stay floats. Above 2^23 floats have no fraction: adding such a number
// rounds.
void quantize(Node& node) {
    // Floats of 16 bits end at 65504, far below the number that does the rounding.
    if (node.is_half()) node.refuse("it rounds, which 16 bits cannot");
    node.needs_floats();
    // The zero point's type chooses the range; without one it is that of unsigned bytes.
    const bool has_sign = node.has(2) && node.known(2, "zero point").type == onnx::TensorProto::INT8;
    // 1.5 * 2^23 = 12582912. From there sums may go up or down by 2^22 and stay where neighbouring
    // floats are 1 apart.
    constexpr double kRounding = 3 << 22;
    Array factor = along_axis(node, 1), addend = along_axis(node, 2);
    for (double& value : factor.values) value = 1 / value;
    // The second addition takes the rounding number away again and brings in the zero point at
    // once.
    for (double& value : addend.values) value -= kRounding;
    const Array rounding = single(kRounding);
    // This must stay a layer of its own: joined with the next, the large numbers would cancel
    // before anything is rounded. With scale 0.5 and zero point 10, 1.3 becomes 2.6, the sum is
    // rounded to 12582915, and the second step leaves 3 + 10 = 13.
    const Value rounded = scale(node, node.input(0), node.dims(0), &factor, &rounding);
    const Value whole = scale(node, rounded, node.dims(0), nullptr, &addend);
    node.give(clamp(node, whole, has_sign ? -128 : 0, has_sign ? 127 : 255));
}

// Values of the run are floats whatever their type says.
void cast(Node& node) {
    const auto is_real = [](std::int64_t type) {
        return type == onnx::TensorProto::FLOAT || type == onnx::TensorProto::FLOAT16 ||
               type == onnx::TensorProto::DOUBLE;
    };
    const std::int64_t from = node.input_type(0), to = node.integer("to", 0);
    // Refused are casts that would need a computation: from a real type to any other, where 2.7
    // would have to become 2, and from whole numbers to BOOL, where 5 would have to become 1.
    // Others pass the input on.
    if (!is_real(to) && (is_real(from) || (to == onnx::TensorProto::BOOL && from != to)))
        node.refuse("it changes values of the run");
    node.give(node.input(0));
}

constexpr Operator kOperators[] = {
    {"Abs", absolute},
    {"Add", combine_all<KelN_EltwiseLayer::kSum>},
    {"BatchNormalization", batch_normalisation},
    {"Cast", cast},
    {"Clip", clip},
    {"DequantizeLinear", dequantize},
    {"HardSigmoid", hard_sigmoid},
    {"HardSwish", curve<Op::HardSwish>},
    {"LeakyRelu", leaky_relu},
    {"Max", extreme<1>},
    {"Mean", mean},
    {"Min", extreme<-1>},
    {"Mul", combine_all<KelN_EltwiseLayer::kProduct>},
    {"Neg", negate},
    {"PRelu", prelu},
    {"QuantizeLinear", quantize},
    {"Relu", curve<Op::ReLU>},
    {"Sigmoid", curve<Op::Sigmoid>},
    {"Sub", subtract},
    {"Sum", combine_all<KelN_EltwiseLayer::kSum>},
    {"Tanh", curve<Op::TanH>},
};

} // namespace

Value clamp(Node& node, Value value, float low, float high) {
    const Value input = four_dimensions(node, value);
    const std::uint32_t channels = node.tensor(input).shape[kC];
    Layer layer = node.layer(Op::Clamp, {input});
    // The upper bound goes first and the lower second. Both constants have the same shape, so only
    // their order tells them apart.
    add_channels(layer, std::vector<float>(channels, high));
    add_channels(layer, std::vector<float>(channels, low));
    return layer.output();
}

Value combine(Node& node, KelN_EltwiseLayer::Method method, const std::vector<Operand>& operands) {
    return add_eltwise(node, method, operands).output();
}

constinit const Operators kElementwiseOperators{kOperators};

} // namespace nyxe::tools
