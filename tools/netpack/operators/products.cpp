// Products of matrices.
#include <algorithm>

#include "engine/layers/arrangement.h"
#include "engine/layers/convolution.h"
#include "netpack/fixed_point.h"
#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

// Multiplies every run of `length` elements with the weights, whatever the shape of the value, and
// gives a row of `count` for it. Weights come as a row for each output. The number of outputs is
// known from the addends alone, so these must be there even if all are 0: 12 weights and 3 addends
// make a length of 4, and 40 elements are then 10 rows.
Value multiply_rows(Node& node, Value value, const std::vector<float>& columns, const std::vector<float>& addends) {
    const std::uint32_t count = number(std::ssize(addends)), length = number(std::ssize(columns)) / count;
    const std::uint32_t rows = number(static_cast<std::int64_t>(elements(node.tensor(value).shape))) / length;
    Layer layer = node.layer(KelN_OpType::InnerProduct, {node.as(value, {1, 1, rows, length, 1})});
    auto& product = layer.parameters<KelN_InnerProductLayer>();
    product.row_input = length;
    product.row_width = count;
    product.has_bias = 1;
    layer.constant({count, length, 1, 1, 1}, columns);
    layer.constant({count, 1, 1, 1, 1}, addends);
    return layer.output();
}

namespace {

// [length][outputs], or the other way round, as a row for each output.
template <class T> std::vector<T> rows_of(const Array& matrix, bool has_rows, double factor) {
    // Without has_rows the weights of an output lie in a column and are gathered: {1, 2, 3, 4, 5,
    // 6} as [2][3] becomes {1, 4}, {2, 5}, {3, 6}. With it the order stays and only the factor
    // applies.
    const auto rows = static_cast<std::size_t>(matrix.dims[has_rows ? 0 : 1]);
    const std::size_t length = matrix.values.size() / rows;
    std::vector<T> result(matrix.values.size());
    for (std::size_t r = 0; r < rows; ++r)
        for (std::size_t i = 0; i < length; ++i)
            result[r * length + i] = static_cast<T>(matrix.values[has_rows ? r * length + i : i * rows + r] * factor);
    return result;
}

// The rows of a matrix, each as a batch item of its own.
Value rows_as_items(Node& node, std::uint32_t rows, std::uint32_t length, bool turned_around) {
    Value value = node.input(0);
    if (turned_around) {
        // The matrix comes as [length][rows], so it has to be permuted before it is regrouped; a
        // new shape alone would mix the rows.
        Layer layer = node.layer(KelN_OpType::Permute, {node.as(value, {1, 1, length, rows, 1})});
        constexpr std::uint32_t kOrder[4] = {0, 1, 3, 2};
        std::copy_n(kOrder, 4, layer.parameters<KelN_PermuteLayer>().order);
        value = layer.output();
    }
    return node.as(value, {rows, length, 1, 1, 1});
}

// Computes alpha * A * B + beta * C with B and C known: alpha goes into the weights and beta into
// the addend before the layer gets them. A missing addend is a single 0 and takes the same path.
void general_product(Node& node) {
    const bool turned_input = node.integer("transA", 0) != 0, has_rows = node.integer("transB", 0) != 0;
    const Array& matrix = node.known(1, "second matrix");
    const Dims& out = node.output_dims();
    const std::uint32_t rows = number(out[0]), outputs = number(out[1]);
    const std::uint32_t length = number(matrix.dims[has_rows ? 1 : 0]);
    // An addend for every column is the layer's bias; others follow as a layer of their own.
    Array addend = node.has(2) ? node.known(2, "addend") : Array{{1}, 1, {0}};
    for (double& value : addend.values) value *= node.real("beta", 1);
    // For an output of [3][4], addends of [1], [4] and [1][4] fit the bias. One of [3][1] differs
    // by row and one of [3][4] by element, so they need the extra layer.
    const bool by_column =
        addend.values.size() == 1 || (addend.dims.back() == out[1] && addend.values.size() == outputs);
    std::vector<float> bias(outputs);
    for (std::size_t i = 0; i < outputs && by_column; ++i)
        bias[i] = static_cast<float>(addend.values[addend.values.size() == 1 ? 0 : i]);
    // An activation may be fused only if nothing is added after the product, as it has to come
    // last.
    const Fused activation = by_column ? node.take_activation(outputs) : Fused{};

    Layer layer = node.layer(KelN_OpType::InnerProduct, {rows_as_items(node, rows, length, turned_input)});
    auto& product = layer.parameters<KelN_InnerProductLayer>();
    product.channels = outputs;
    product.has_bias = 1;
    product.activation = activation.code;
    layer.constant({outputs, length, 1, 1, 1}, rows_of<float>(matrix, has_rows, node.real("alpha", 1)));
    layer.constant({outputs, 1, 1, 1, 1}, bias);
    if (!activation.slopes.empty()) layer.constant({outputs, 1, 1, 1, 1}, activation.slopes);
    const Value result = layer.output();
    node.give(by_column ? result : scale(node, node.as(result, form_of(out).shape), out, nullptr, &addend));
}

void quantised_product(Node& node) {
    const auto single = [&](std::size_t input) { return node.known(input, "scales and zero points").values.at(0); };
    const Array& matrix = node.known(3, "second matrix");
    const Dims& out = node.output_dims();
    if (out.size() != 2 || matrix.dims.size() != 2) node.refuse("it has more than one matrix");
    const std::uint32_t rows = number(out[0]), outputs = number(out[1]), length = number(matrix.dims[0]);
    TensorForm form;
    form.type = kU8;
    form.zero_point = static_cast<std::int32_t>(single(7));
    const Value input = rows_as_items(node, rows, length, false);
    if (node.tensor(input).type != kU8) node.refuse("its input is not one of bytes");
    Layer layer = node.layer(KelN_OpType::InnerProduct, {input}, 1, form);
    auto& product = layer.parameters<KelN_InnerProductLayer>();
    product.channels = outputs;
    product.has_bias = 1;
    // Sums are in units of the two input scales multiplied; this factor takes them to the scale of
    // the output, as in 0.5 * 0.25 / 0.5 = 0.25.
    const FixedPoint factor(single(1) * single(4) / single(6));
    product.multiplier = factor.multiplier;
    product.shift = factor.shift;
    const std::vector<std::uint8_t> weights = rows_of<std::uint8_t>(matrix, false, 1);
    form.shape = {outputs, length, 1, 1, 1};
    form.zero_point = static_cast<std::int32_t>(single(5));
    layer.constant(form, weights.data());
    // The input comes without its zero point, which the bias makes up for.
    std::vector<std::int32_t> bias(outputs);
    // The sum of (a - za)(w - zw) is that of a(w - zw) less za times the sum of w - zw. With za =
    // 10, zw = 128 and weights 130 and 125, the differences add up to -1 and the bias is 10.
    // Weights lie by output, so i / length is the output.
    for (std::size_t i = 0; i < weights.size(); ++i)
        bias[i / length] -= static_cast<std::int32_t>(single(2)) * (weights[i] - form.zero_point);
    layer.constant({{outputs, 1, 1, 1, 1}, kI32}, bias.data());
    node.give(layer.output());
}

void matrix_product(Node& node) {
    const Array* known = node.constant(1);
    if (known != nullptr && known->dims.size() == 2 && node.constant(0) == nullptr) {
        const std::vector<float> addends = node.take_addends(static_cast<std::size_t>(known->dims[1]));
        return node.give(multiply_rows(node, node.input(0), rows_of<float>(*known, false, 1), addends));
    }
    known = node.constant(0);
    if (known != nullptr && known->dims.size() == 2) {
        const std::uint32_t rows = number(known->dims[0]), columns = number(known->dims[1]);
        // The known matrix is on the left and goes in as it is, without rows_of; its rows set the
        // extent of the output.
        Layer layer = node.layer(KelN_OpType::MatMul, {node.input(1)});
        layer.parameters<KelN_MatMulLayer>().order = KelN_MatMulLayer::kConstantFirst;
        layer.parameters<KelN_MatMulLayer>().output_extent = rows;
        layer.constant({1, 1, rows, columns, 1}, known->floats());
        return node.give(layer.output());
    }
    // Here the layer takes both operands as they are, so their items and channels must match in
    // number; neither is repeated to fit the other.
    const Shape a = form_of(node.dims(0)).shape, b = form_of(node.dims(1)).shape;
    if (a[kN] != b[kN] || a[kC] != b[kC] || a[kW] != b[kH]) node.refuse("its matrices differ in number");
    node.give(node.layer(KelN_OpType::MatMul, {node.input(0), node.input(1)}).output());
}

constexpr Operator kOperators[] = {
    {"Gemm", general_product},
    {"MatMul", matrix_product},
    {"QLinearMatMul", quantised_product, true},
};

} // namespace

constinit const Operators kProductOperators{kOperators};

} // namespace nyxe::tools
