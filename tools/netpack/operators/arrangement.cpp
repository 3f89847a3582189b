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
