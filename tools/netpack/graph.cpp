#include "netpack/graph.h"

#include <algorithm>
#include <set>
#include <stdexcept>

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wextra"
#pragma GCC diagnostic ignored "-Wshadow"
#include <onnx/shape_inference/implementation.h>
#pragma GCC diagnostic pop

namespace nyxe::tools {
namespace {

Port read_port(const onnx::ValueInfoProto& value) {
    Port port{value.name(), {}, value.type().tensor_type().elem_type()};
    // A size that the file leaves open, such as that of a batch, is 1.
    for (const auto& dim : value.type().tensor_type().shape().dim())
        port.dims.push_back(dim.has_dim_value() ? dim.dim_value() : 1);
    return port;
}

} // namespace

Graph::Graph(onnx::ModelProto model, const std::map<std::string, Array>& constants) : constants_(constants) {
    onnx::GraphProto& graph = *model.mutable_graph();
    for (const auto& import : model.opset_import())
        if (import.domain().empty() || import.domain() == "ai.onnx") opset_ = import.version();
    for (const auto& tensor : graph.initializer()) constants_.emplace(tensor.name(), read_array(tensor));
    // Shape inference looks at initialisers, so that the given constants have to be among them.
    for (const auto& [name, array] : constants) {
        onnx::TensorProto& tensor = *graph.add_initializer();
        tensor.set_name(name);
        tensor.set_data_type(array.type);
        for (const std::int64_t extent : array.dims) tensor.add_dims(extent);
        for (const double value : array.values) {
            if (array.type == onnx::TensorProto::INT64) tensor.add_int64_data(static_cast<std::int64_t>(value));
            if (array.type == onnx::TensorProto::FLOAT) tensor.add_float_data(static_cast<float>(value));
            if (array.type == onnx::TensorProto::INT32) tensor.add_int32_data(static_cast<std::int32_t>(value));
        }
    }
    for (auto& value : *graph.mutable_input())
        if (value.type().has_tensor_type())
            for (auto& dim : *value.mutable_type()->mutable_tensor_type()->mutable_shape()->mutable_dim())
                if (!dim.has_dim_value()) dim.set_dim_value(1);
    try {
        onnx::ShapeInferenceOptions options(false, 0, true);
        onnx::shape_inference::InferShapes(model, onnx::OpSchemaRegistry::Instance(), options);
    } catch (const std::exception&) { // the file's own shapes have to do
    }
    nodes_ = {graph.node().begin(), graph.node().end()};
    read_shapes(graph);
    fold();
}

void Graph::read_shapes(const onnx::GraphProto& graph) {
    for (const auto& value : graph.value_info())
        if (value.type().tensor_type().has_shape()) ports_.emplace(value.name(), read_port(value));
    for (const auto& value : graph.input()) {
        ports_.emplace(value.name(), read_port(value));
        if (constants_.count(value.name()) == 0) inputs_.push_back(read_port(value));
    }
    for (const auto& value : graph.output()) {
        outputs_.push_back(read_port(value));
        ports_.emplace(value.name(), read_port(value));
    }
}

// Training tools write out paddings by nothing, for example.
bool Graph::changes_nothing(const onnx::NodeProto& node) const {
    if (node.op_type() == "Identity") return true;
    if (node.op_type() != "Pad") return false;
    const Array* given = node.input_size() > 1 ? constant(node.input(1)) : nullptr;
    const Dims pads = given != nullptr ? given->integers() : integers(node, "pads");
    return !pads.empty() && std::all_of(pads.begin(), pads.end(), [](std::int64_t pad) { return pad == 0; });
}

// What a node Shape gives: all of its input's extents, or those from one axis up to another.
std::optional<Array> Graph::shape_of(const onnx::NodeProto& node) const {
    const std::string& name = node.input(0);
    if (constant(name) == nullptr && ports_.count(name) == 0) return {};
    const Dims& all = dims(name);
    const auto place = [&](const char* axis, std::int64_t otherwise) {
        const std::int64_t given = integer(node, axis, otherwise);
        return std::clamp<std::int64_t>(given < 0 ? given + std::ssize(all) : given, 0, std::ssize(all));
    };
    const std::int64_t start = place("start", 0), end = std::max(start, place("end", std::ssize(all)));
    return Array{{end - start}, onnx::TensorProto::INT64, {all.begin() + start, all.begin() + end}};
}

void Graph::fold() {
    std::vector<onnx::NodeProto> rest;
    std::map<std::string, std::string> same; // values of nodes that are gone, and where they are now
    for (onnx::NodeProto& node : nodes_) {
        for (std::string& name : *node.mutable_input())
            if (same.count(name) != 0) name = same[name];
        if (node.op_type() == "Shape") {
            if (std::optional<Array> shape = shape_of(node)) {
                constants_[node.output(0)] = std::move(*shape);
                continue;
            }
        }
        std::vector<const Array*> inputs;
        for (const std::string& name : node.input()) inputs.push_back(name.empty() ? nullptr : constant(name));
        const bool known =
            std::none_of(inputs.begin(), inputs.end(), [](const Array* input) { return input == nullptr; });
        Array result;
        if (known && node.output_size() == 1 && compute(node, inputs, result))
            constants_[node.output(0)] = std::move(result);
        else if (changes_nothing(node) && !is_output(node.output(0)))
            same[node.output(0)] = node.input(0);
        else
            rest.push_back(node);
    }
    nodes_ = std::move(rest);
}

const Array* Graph::constant(const std::string& name) const {
    const auto found = constants_.find(name);
    return found != constants_.end() ? &found->second : nullptr;
}

const Dims& Graph::dims(const std::string& name) const {
    if (const Array* array = constant(name)) return array->dims;
    const auto found = ports_.find(name);
    if (found == ports_.end()) throw std::runtime_error("the shape of '" + name + "' depends on the data");
    return found->second.dims;
}

int Graph::type(const std::string& name) const {
    if (const Array* array = constant(name)) return array->type;
    const auto found = ports_.find(name);
    return found != ports_.end() ? found->second.type : int{onnx::TensorProto::FLOAT};
}

std::vector<const onnx::NodeProto*> Graph::readers(const std::string& name) const {
    std::vector<const onnx::NodeProto*> all;
    for (const onnx::NodeProto& node : nodes_)
        if (std::find(node.input().begin(), node.input().end(), name) != node.input().end()) all.push_back(&node);
    return all;
}

bool Graph::is_output(const std::string& name) const {
    return std::any_of(outputs_.begin(), outputs_.end(), [&](const Port& port) { return port.name == name; });
}

const onnx::AttributeProto* attribute(const onnx::NodeProto& node, const std::string& name) {
    for (const auto& candidate : node.attribute())
        if (candidate.name() == name) return &candidate;
    return nullptr;
}

std::int64_t integer(const onnx::NodeProto& node, const std::string& name, std::int64_t otherwise) {
    const auto* found = attribute(node, name);
    return found != nullptr ? found->i() : otherwise;
}

float real(const onnx::NodeProto& node, const std::string& name, float otherwise) {
    const auto* found = attribute(node, name);
    return found != nullptr ? found->f() : otherwise;
}

std::string text(const onnx::NodeProto& node, const std::string& name, const std::string& otherwise) {
    const auto* found = attribute(node, name);
    return found != nullptr ? found->s() : otherwise;
}

Dims integers(const onnx::NodeProto& node, const std::string& name) {
    const auto* found = attribute(node, name);
    return found != nullptr ? Dims(found->ints().begin(), found->ints().end()) : Dims{};
}

} // namespace nyxe::tools
