#include "engine/layers/arrangement.h"

#include "engine/layers/resampling.h"
#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

namespace {

using Op = KelN_OpType;

// Reshapes of every kind: `give` brings the elements into the output's shape.
void reshape(Node& node) { node.give(node.input(0)); }

void dropout(Node& node) {
    const bool trains = node.has(2) && node.known(2, "training mode").values.at(0) != 0;
    const bool drops = !node.has(1) || node.known(1, "ratio").values.at(0) != 0;
    if (trains && drops) node.refuse("it is set to training");
    node.give(node.input(0));
}

void transpose(Node& node) {
    const std::size_t rank = node.dims(0).size();
    Dims order = node.integers("perm");
    if (order.empty())
        for (std::size_t i = rank; i > 0; --i) order.push_back(static_cast<std::int64_t>(i - 1));
    if (rank == 5) {
        TensorForm form;
        form.layout = kPlanar5D;
        Layer layer = node.layer(Op::Transpose, {node.input(0)}, 1, form);
        std::copy(order.begin(), order.end(), layer.parameters<KelN_TransposeLayer>().order);
        return node.give(layer.output());
    }
    std::uint32_t fields[4] = {0, 1, 2, 3};
    for (std::size_t i = 0; i < rank; ++i) fields[4 - rank + i] = field_of(axis_of(node, order.at(i), rank), rank);
    // Permute leaves the batch alone on every back end.
    const bool moves_batch = fields[0] != 0;
    Layer layer = node.layer(moves_batch ? Op::Transpose : Op::Permute, {node.input(0)});
    std::copy_n(fields, 4,
                moves_batch ? layer.parameters<KelN_TransposeLayer>().order
                            : layer.parameters<KelN_PermuteLayer>().order);
    node.give(layer.output());
}

void concat(Node& node) {
    const Dims& dims = node.dims(0);
    const std::size_t axis = axis_of(node, node.integer("axis", 1), dims.size());
    const bool direct = has_field(axis, dims.size());
    const auto shape_of = [&](std::size_t i) {
        return direct ? form_of(node.dims(i)).shape : AxisView(node.dims(i), axis, axis + 1).on_channels();
    };
    // What is known now can only follow the rest.
    const std::size_t last = node.inputs() - 1;
    const Array* known = node.constant(last);
    std::vector<Value> values;
    for (std::size_t i = 0; i < node.inputs() - (known != nullptr ? 1 : 0); ++i)
        values.push_back(node.as(node.input(i), shape_of(i)));
    if (values.size() == 1 && known == nullptr) return node.give(values[0]);
    Layer layer = node.layer(Op::Concat, values);
    layer.parameters<KelN_ConcatLayer>().axis = direct ? field_of(axis, dims.size()) : std::uint32_t{kC};
    if (known != nullptr) {
        layer.parameters<KelN_ConcatLayer>().joins_constant = 1;
        layer.constant(shape_of(last), known->floats());
    }
    node.give(layer.output());
}

// Cuts a value along an axis at the given points, all of them inside.
std::vector<Value> cut(Node& node, Value value, const Dims& dims, std::size_t axis, const Dims& points) {
    if (points.empty()) return {value};
    constexpr std::size_t kMostPoints = 10;
    if (points.size() > kMostPoints) node.refuse("it makes more than eleven pieces");
    const bool direct = has_field(axis, dims.size());
    const Value input = direct ? value : node.as(value, AxisView(dims, axis, axis + 1).on_channels());
    Layer layer = node.layer(Op::Slice, {input}, number(static_cast<std::int64_t>(points.size() + 1)));
    auto& slice = layer.parameters<KelN_SliceLayer>();
    slice.axis = direct ? field_of(axis, dims.size()) : std::uint32_t{kC};
    slice.count = static_cast<std::uint32_t>(points.size() + 1);
    std::copy(points.begin(), points.end(), slice.points);
    std::vector<Value> pieces;
    for (std::uint32_t i = 0; i <= points.size(); ++i) pieces.push_back(layer.output(i));
    return pieces;
}

void split(Node& node) {
    const Dims& dims = node.dims(0);
    const std::size_t axis = axis_of(node, node.integer("axis", 0), dims.size());
    Dims points;
    std::int64_t end = 0;
    for (std::size_t i = 0; i + 1 < node.outputs(); ++i) points.push_back(end += node.output_dims(i)[axis]);
    const std::vector<Value> pieces = cut(node, node.input(0), dims, axis, points);
    for (std::size_t i = 0; i < pieces.size(); ++i) node.give(pieces[i], i);
}

// A list that older files keep in an attribute and newer ones in an input.
Dims list(const Node& node, std::size_t input, const char* attribute) {
    return node.has(input) ? node.known(input, attribute).integers() : node.integers(attribute);
}

void slice(Node& node) {
    Dims dims = node.dims(0);
    const Dims starts = list(node, 1, "starts"), ends = list(node, 2, "ends"), steps = list(node, 4, "steps");
    Dims axes = list(node, 3, "axes");
    if (axes.empty())
        for (std::size_t i = 0; i < starts.size(); ++i) axes.push_back(static_cast<std::int64_t>(i));
    Value value = node.input(0);
    for (std::size_t i = 0; i < starts.size(); ++i) {
        if (i < steps.size() && steps[i] != 1) node.refuse("it leaves elements out between others");
        const std::size_t axis = axis_of(node, axes.at(i), dims.size());
        const std::int64_t size = dims[axis];
        const auto place = [&](std::int64_t p) { return std::clamp<std::int64_t>(p < 0 ? p + size : p, 0, size); };
        const std::int64_t start = place(starts[i]), end = place(ends.at(i));
        if (start >= end) node.refuse("nothing is left");
        Dims points;
        if (start > 0) points.push_back(start);
        if (end < size) points.push_back(end);
        value = cut(node, value, dims, axis, points)[start > 0 ? 1 : 0];
        dims[axis] = end - start;
        if (has_field(axis, dims.size())) continue;
        const TensorForm form = form_of(dims);
        value = node.as(value, form.shape, form.layout);
    }
    node.give(value);
}

// Expand and Tile: the output's shape says how often the input is repeated.
void repeat(Node& node) {
    const TensorForm out = form_of(node.output_dims());
    if (out.layout != kPlanar) node.refuse("it has five dimensions");
    Layer layer = node.layer(Op::Tile, {node.input(0)});
    std::copy_n(out.shape.begin(), 4, layer.parameters<KelN_TileLayer>().shape);
    node.give(layer.output());
}

void depth_to_space(Node& node) {
    Layer layer = node.layer(Op::Depth2Space, {node.input(0)});
    auto& parameters = layer.parameters<KelN_Depth2SpaceLayer>();
    parameters.block = number(node.integer("blocksize", 1));
    parameters.order = node.text("mode", "DCR") == "CRD" ? 1 : 0;
    node.give(layer.output());
}

constexpr Operator kOperators[] = {
    {"Concat", concat},     {"DepthToSpace", depth_to_space},
    {"Dropout", dropout},   {"Expand", repeat},
    {"Flatten", reshape},   {"Identity", reshape},
    {"Reshape", reshape},   {"Slice", slice},
    {"Split", split},       {"Squeeze", reshape},
    {"Tile", repeat},       {"Transpose", transpose},
    {"Unsqueeze", reshape},
};

} // namespace

constinit const Operators kArrangementOperators{kOperators};

} // namespace nyxe::tools
