// Operators that training tools write out in several nodes, as one.
#include <algorithm>

#include "netpack/graph.h"

namespace nyxe::tools {
namespace {

// Finds the node that makes a value by the value's name. It keeps pointers into the vector it was
// given, so that vector must neither grow nor have nodes replaced while lookups go on.
class Producers {
public:
    explicit Producers(const std::vector<onnx::NodeProto>& nodes) {
        for (const onnx::NodeProto& node : nodes)
            for (const std::string& output : node.output()) nodes_[output] = &node;
    }

    // The node that gives an input, if it is of this type; null otherwise.
    const onnx::NodeProto* of(const onnx::NodeProto* node, int input, const char* type) const {
        // A null node gives null again, so that calls can be nested along a chain and tested once
        // at its end.
        if (node == nullptr || input >= node->input_size()) return nullptr;
        const auto found = nodes_.find(node->input(input));
        return found != nodes_.end() && found->second->op_type() == type ? found->second : nullptr;
    }

private:
    std::map<std::string, const onnx::NodeProto*> nodes_;
};

// The first of the axes that a mean is taken over, when they are all from there on; -1 otherwise.
std::int64_t first_axis(const Graph& graph, const onnx::NodeProto& mean) {
    const auto rank = std::ssize(graph.dims(mean.input(0)));
    const Array* given = mean.input_size() > 1 ? graph.constant(mean.input(1)) : nullptr;
    Dims axes = given != nullptr ? given->integers() : integers(mean, "axes");
    // Negative axes count from the end: for rank 4, -1 and -2 become 2 and 3 once sorted. They
    // equal 4 - 2 + 0 and 4 - 2 + 1, so the result is 2. Axes 1 and 2 fail at the first comparison
    // and give -1.
    for (std::int64_t& axis : axes) axis += axis < 0 ? rank : 0;
    std::sort(axes.begin(), axes.end());
    for (std::size_t i = 0; i < axes.size(); ++i)
        if (axes[i] != rank - std::ssize(axes) + static_cast<std::int64_t>(i)) return -1;
    // A mean that drops its axes does not count either.
    return axes.empty() || integer(mean, "keepdims", 1) == 0 ? -1 : axes[0];
}

} // namespace

// (x - mean) / sqrt(mean((x - mean)^2) + epsilon)
void Graph::join_normalisations() {
    const Producers producers(nodes_);
    // Replacements wait until the search is over, because `producers` points into nodes_.
    std::vector<std::pair<std::size_t, onnx::NodeProto>> joined;
    for (std::size_t i = 0; i < nodes_.size(); ++i) {
        const onnx::NodeProto* quotient = &nodes_[i];
        if (quotient->op_type() != "Div") continue;
        const onnx::NodeProto* centred = producers.of(quotient, 0, "Sub");
        const onnx::NodeProto* mean = producers.of(centred, 1, "ReduceMean");
        const onnx::NodeProto* sum = producers.of(producers.of(quotient, 1, "Sqrt"), 0, "Add");
        const onnx::NodeProto* variance = producers.of(sum, 0, "ReduceMean");
        const onnx::NodeProto* power = producers.of(variance, 0, "Pow");
        const onnx::NodeProto* product = producers.of(variance, 0, "Mul");
        // A mean implies `centred`, and a power or product implies `variance` and `sum`, so none
        // of them needs a null test of its own below.
        if (mean == nullptr || (power == nullptr && product == nullptr)) continue;
        const Array* epsilon = constant(sum->input(1));
        const Array* exponent = power != nullptr ? constant(power->input(1)) : nullptr;
        // A square is Pow with a constant 2, or Mul with the centred value on both sides; the
        // first input of either is compared below.
        const bool squares = power != nullptr ? exponent != nullptr && exponent->values == std::vector<double>{2}
                                              : product->input(1) == centred->output(0);
        const std::int64_t axis = first_axis(*this, *mean);
        if (!squares || (power != nullptr ? power : product)->input(0) != centred->output(0) ||
            mean->input(0) != centred->input(0) || epsilon == nullptr || epsilon->values.size() != 1 || axis < 0 ||
            first_axis(*this, *variance) != axis)
            continue;
        onnx::NodeProto node;
        node.set_op_type("LayerNormalization");
        node.set_name(quotient->name());
        node.add_input(centred->input(0));
        node.add_output(quotient->output(0));
        onnx::AttributeProto& from = *node.add_attribute();
        from.set_name("axis");
        from.set_i(axis);
        onnx::AttributeProto& addend = *node.add_attribute();
        addend.set_name("epsilon");
        addend.set_f(static_cast<float>(epsilon->values[0]));
        joined.emplace_back(i, std::move(node));
    }
    // The new node takes the place and the output name of the Div, so nodes that read that name
    // need no change.
    for (auto& [place, node] : joined) nodes_[place] = std::move(node);
}

} // namespace nyxe::tools
