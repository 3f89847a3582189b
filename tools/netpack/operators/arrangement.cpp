#include "engine/layers/arrangement.h"

#include <algorithm>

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

// A change of order with as few axes as it takes: neighbours that stay together are one, axes of one element none.
struct Turn {
    Dims dims, order; // of the input; the input's axis for each of the output's

    Turn(const Dims& all, const Dims& all_order) {
        std::vector<std::size_t> starts; // of the axes that begin one of the new ones, in the output's order
        std::int64_t last = -1;
        for (const std::int64_t axis : all_order) {
            const auto place = static_cast<std::size_t>(axis);
            if (all[place] == 1) continue;
            const bool follows = last >= 0 && last < axis &&
                                 std::all_of(all.begin() + last + 1, all.begin() + axis,
                                             [](std::int64_t extent) { return extent == 1; });
            if (!follows) starts.push_back(place);
            last = axis;
        }
        std::vector<std::size_t> sorted = starts;
        std::sort(sorted.begin(), sorted.end());
        for (std::size_t i = 0; i < sorted.size(); ++i)
            dims.push_back(AxisView(all, sorted[i], i + 1 < sorted.size() ? sorted[i + 1] : all.size()).size);
        for (const std::size_t start : starts)
            order.push_back(std::find(sorted.begin(), sorted.end(), start) - sorted.begin());
    }
};

void transpose(Node& node) {
    const std::size_t all = node.dims(0).size();
    Dims given = node.integers("perm");
    if (given.empty())
        for (std::size_t i = all; i > 0; --i) given.push_back(static_cast<std::int64_t>(i - 1));
    for (std::int64_t& axis : given) axis = static_cast<std::int64_t>(axis_of(node, axis, all));
    const auto [dims, order] = Turn(node.dims(0), given);
    const std::size_t rank = dims.size();
    if (rank < 2) return node.give(node.input(0));
    if (rank > 5) node.refuse("it moves more than five axes");
    TensorForm form = form_of(dims);
    const Value value = node.as(node.input(0), form.shape, form.layout);
    if (rank == 5) {
        form = {};
        form.layout = kPlanar5D;
        Layer layer = node.layer(Op::Transpose, {value}, 1, form);
        std::copy(order.begin(), order.end(), layer.parameters<KelN_TransposeLayer>().order);
        return node.give(layer.output());
    }
    std::uint32_t fields[4] = {0, 1, 2, 3};
    for (std::size_t i = 0; i < rank; ++i) fields[4 - rank + i] = field_of(static_cast<std::size_t>(order[i]), rank);
    // Permute leaves the batch alone on every back end.
    const bool moves_batch = fields[0] != 0;
    Layer layer = node.layer(moves_batch ? Op::Transpose : Op::Permute, {value});
    std::copy_n(fields, 4,
                moves_batch ? layer.parameters<KelN_TransposeLayer>().order
                            : layer.parameters<KelN_PermuteLayer>().order);
    node.give(layer.output());
}

Value tile(Node& node, Value value, const Shape& shape) {
    Layer layer = node.layer(Op::Tile, {value});
    std::copy_n(shape.begin(), 4, layer.parameters<KelN_TileLayer>().shape);
    return layer.output();
}

// Expand and Tile: the output's shape says how often the input is repeated. A layer does it for four axes, others come
// one by one.
void repeat(Node& node) {
    const Dims& out = node.output_dims();
    if (out.size() < 5) return node.give(tile(node, node.input(0), form_of(out).shape));
    Dims dims = node.dims(0);
    dims.insert(dims.begin(), out.size() - dims.size(), 1);
    Value value = node.input(0);
    for (std::size_t axis = 0; axis < dims.size(); ++axis) {
        if (dims[axis] == out[axis]) continue;
        value = node.as(value, AxisView(dims, axis, axis + 1).on_channels());
        dims[axis] = out[axis];
        value = tile(node, value, AxisView(dims, axis, axis + 1).on_channels());
    }
    node.give(value);
}

void depth_to_space(Node& node) {
    Layer layer = node.layer(Op::Depth2Space, {node.input(0)});
    auto& parameters = layer.parameters<KelN_Depth2SpaceLayer>();
    parameters.block = number(node.integer("blocksize", 1));
    parameters.order = node.text("mode", "DCR") == "CRD" ? 1 : 0;
    node.give(layer.output());
}

constexpr Operator kOperators[] = {
    {"DepthToSpace", depth_to_space},
    {"Dropout", dropout},
    {"Expand", repeat},
    {"Flatten", reshape},
    {"Identity", reshape},
    {"Reshape", reshape},
    {"Squeeze", reshape},
    {"Tile", repeat},
    {"Transpose", transpose},
    {"Unsqueeze", reshape},
};

} // namespace

constinit const Operators kArrangementOperators{kOperators};

} // namespace nyxe::tools
