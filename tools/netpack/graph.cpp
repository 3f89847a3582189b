/*
 * Turns an ONNX model into the nodes that still have to run, with shapes, types and constants
 * worked out beforehand. The constructor gathers constants, inputs and the shapes that the file
 * states, then hands each node to add, which infers its output shapes and then computes it,
 * bypasses it or keeps it. What a node yields goes into constants_, ports_ and same_, where later
 * nodes find it, so the order of nodes matters. A last pass backwards removes nodes that no output
 * needs. Later queries look values up by name in the same maps.
 */
#include "netpack/graph.h"

#include <algorithm>
#include <set>
#include <stdexcept>
#include <unordered_map>

#include "netpack/resized.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wextra"
#pragma GCC diagnostic ignored "-Wshadow"
#include <onnx/shape_inference/implementation.h>
#pragma GCC diagnostic pop

namespace nyxe::tools {
namespace {

// Sizes that the file leaves open have a name at most.
bool is_open(const onnx::TensorShapeProto& shape) {
    // A scalar has no dimensions and so counts as closed.
    return std::any_of(shape.dim().begin(), shape.dim().end(), [](const auto& dim) { return !dim.has_dim_value(); });
}

// A shape of 1, a dimension named N and one without a name reads "1 x N x ?".
std::string to_string(const onnx::TensorShapeProto& shape) {
    std::string text;
    for (const auto& dim : shape.dim())
        text += (text.empty() ? "" : " x ") + (dim.has_dim_value()   ? std::to_string(dim.dim_value())
                                               : dim.has_dim_param() ? dim.dim_param()
                                                                     : "?");
    return text;
}

// An open dimension would come out as 0, protobuf's default, so callers check is_open first.
Dims dims_of(const onnx::TensorShapeProto& shape) {
    Dims dims;
    for (const auto& dim : shape.dim()) dims.push_back(dim.dim_value());
    return dims;
}

// The number of dimensions has to agree and so does each size that the file fixes; open ones take
// whatever is given. 1x3x320x480 fits 1 x 3 x H x W, but not 1 x 1 x H x W.
bool fits(const Dims& dims, const onnx::TensorShapeProto& shape) {
    if (std::ssize(dims) != shape.dim_size()) return false;
    for (int i = 0; i < shape.dim_size(); ++i)
        if (shape.dim(i).has_dim_value() && shape.dim(i).dim_value() != dims[static_cast<std::size_t>(i)]) return false;
    return true;
}

// Sizes given by the user win, provided they fit what the file says; without them the file has to
// state each size. The element type comes from the file in both cases.
Port read_input(const onnx::ValueInfoProto& value, const Dims* given) {
    const std::string name = "the input '" + value.name() + "'";
    if (!value.type().has_tensor_type()) throw std::runtime_error(name + " is no tensor");
    const auto& type = value.type().tensor_type();
    if (given != nullptr) {
        if (type.has_shape() && !fits(*given, type.shape()))
            throw std::runtime_error(name + " is " + to_string(type.shape()) + ": " + tools::to_string(*given) +
                                     " does not fit it");
        return {value.name(), *given, type.elem_type()};
    }
    const std::string advice = ". Say them all, as in --shape " + value.name() + "=1x3x224x224";
    if (!type.has_shape()) throw std::runtime_error(name + " comes without its sizes" + advice);
    if (is_open(type.shape()))
        throw std::runtime_error(name + " leaves sizes open: " + to_string(type.shape()) + advice);
    return {value.name(), dims_of(type.shape()), type.elem_type()};
}

} // namespace

// The order of the steps matters: constants come before the inputs, which leave them out, and the
// names of the outputs before the nodes, because changes_nothing asks for them.
Graph::Graph(onnx::ModelProto model, const std::map<std::string, Array>& constants,
             const std::map<std::string, Dims>& shapes)
    : constants_(constants) {
    const onnx::GraphProto& graph = model.graph();
    for (const auto& import : model.opset_import())
        if (import.domain().empty() || import.domain() == "ai.onnx") opset_ = import.version();
    // emplace keeps an entry that is there already, so a constant from the caller takes precedence
    // over an initializer of the same name.
    for (const auto& tensor : graph.initializer()) constants_.emplace(tensor.name(), read_array(tensor));
    read_inputs(graph, shapes);
    // What the file says of the others serves where nothing better can be found out.
    for (const auto* values : {&graph.value_info(), &graph.output()})
        for (const auto& value : *values) {
            const auto& type = value.type().tensor_type();
            // try_emplace leaves the inputs as read_inputs set them. Shapes that add infers later
            // do overwrite these entries.
            if (type.has_shape() && !is_open(type.shape()))
                ports_.try_emplace(value.name(), Port{value.name(), dims_of(type.shape()), type.elem_type()});
        }
    // Just the names count for now. Shape and type are filled in after the nodes; an output whose
    // shape stays unknown keeps empty dims and FLOAT.
    for (const auto& value : graph.output()) outputs_.push_back({value.name(), {}, onnx::TensorProto::FLOAT});
    for (const onnx::NodeProto& node : graph.node()) add(node);
    for (Port& port : outputs_)
        if (has_dims(port.name)) port = {port.name, dims(port.name), type(port.name)};
    join_normalisations();
    drop_unused_nodes();
}

void Graph::read_inputs(const onnx::GraphProto& graph, const std::map<std::string, Dims>& shapes) {
    for (const auto& value : graph.input()) {
        // Files may list their initializers among the inputs too; those have values already and
        // nobody has to feed them.
        if (constants_.count(value.name()) != 0) continue;
        const auto given = shapes.find(value.name());
        inputs_.push_back(read_input(value, given != shapes.end() ? &given->second : nullptr));
        ports_[value.name()] = inputs_.back();
    }
    // Catches misspelt names. A shape for an input that has become a constant is refused as well,
    // since inputs_ does not hold it.
    for (const auto& [name, dims] : shapes)
        if (std::none_of(inputs_.begin(), inputs_.end(), [&](const Port& port) { return port.name == name; }))
            throw std::runtime_error("the net has no input '" + name + "' that could be " + tools::to_string(dims));
}

// Nodes come in the order in which they run, so that all that is known of a node's inputs is known by then.
void Graph::add(onnx::NodeProto node) {
    // One lookup is enough, even for chains: with Identity a to b and then b to c, the second node
    // already reads a when it is recorded, so same_ maps both b and c to a.
    for (std::string& name : *node.mutable_input())
        if (const auto found = same_.find(name); found != same_.end()) name = found->second;
    const std::vector<Port> outputs = infer_outputs(node);
    for (const Port& port : outputs) ports_[port.name] = port;
    // Computing comes first, so a node of constants that compute knows ends up in constants_ and
    // needs no detour through same_.
    if (fold(node, outputs)) return;
    if (changes_nothing(node))
        same_[node.output(0)] = node.input(0);
    else
        nodes_.push_back(std::move(node));
}

// Those whose shape follows from the inputs.
std::vector<Port> Graph::infer_outputs(onnx::NodeProto& node) const {
    // The library's version of this operator knows neither of them.
    if (node.op_type() == "Resize" && (attribute(node, "axes") || attribute(node, "keep_aspect_ratio_policy")))
        return {resized_output(node)};
    // The library reads past the shapes of anything smaller.
    if (node.op_type() == "ConvTranspose")
        for (int i = 0; i < std::min(node.input_size(), 2); ++i)
            if (has_dims(node.input(i)) && dims(node.input(i)).size() < 3)
                throw std::runtime_error(describe(node) + " takes no " + tools::to_string(dims(node.input(i))));
    // Newer files give the axes of all reductions as an input, which the library knows of one.
    const bool has_axes = node.op_type().starts_with("Reduce") && node.input_size() > 1;
    // Just the shape rule is borrowed from ReduceSum. The node keeps its own operator, by which
    // compute and later readers know it.
    const onnx::OpSchema* schema = onnx::OpSchemaRegistry::Schema(has_axes ? "ReduceSum" : node.op_type(),
                                                                  static_cast<int>(opset_), node.domain());
    if (schema == nullptr || !schema->has_type_and_shape_inference_function()) return {};
    // The context gets pointers into these two maps. A std::map does not move its elements when it
    // grows, so the pointers stay good while the loop adds more.
    std::map<std::string, onnx::TypeProto> types;
    std::map<std::string, onnx::TensorProto> data;
    std::unordered_map<std::string, onnx::TypeProto*> types_by_name;
    std::unordered_map<std::string, const onnx::TensorProto*> data_by_name;
    constexpr std::size_t kMost = 1024; // values that decide about shapes are few
    for (const std::string& name : node.input()) {
        const Array* known = constant(name);
        // A node may read the same value twice. Without the second test its extents would be
        // appended again, and 2x3 would become 2x3x2x3.
        if (!has_dims(name) || types.count(name) != 0) continue;
        auto& tensor = *types[name].mutable_tensor_type();
        tensor.set_elem_type(type(name));
        // Creates the shape even if no extent follows. A scalar would otherwise look like a value
        // of unknown shape.
        tensor.mutable_shape();
        for (const std::int64_t extent : dims(name)) tensor.mutable_shape()->add_dim()->set_dim_value(extent);
        types_by_name[name] = &types[name];
        // Large constants such as weights pass on their shape alone. Small ones also pass their
        // values, which an operator like Reshape needs to tell its output's shape.
        if (known == nullptr || known->values.size() > kMost) continue;
        data[name] = to_tensor(name, *known);
        data_by_name[name] = &data[name];
    }
    onnx::shape_inference::InferenceContextImpl context(node, types_by_name, data_by_name, {});
    try {
        schema->GetTypeAndShapeInferenceFunction()(context);
    } catch (const std::exception&) { // what the file says has to do
        return {};
    }
    std::vector<Port> outputs;
    for (int i = 0; i < node.output_size(); ++i) {
        const auto& type = context.allOutputTypes_[static_cast<std::size_t>(i)].tensor_type();
        // Outputs that are left out or still open are skipped, so the result can be shorter than
        // the node's list of outputs. fold relies on comparing the two lengths.
        if (!node.output(i).empty() && type.has_shape() && !is_open(type.shape()))
            outputs.push_back({node.output(i), dims_of(type.shape()), type.elem_type()});
    }
    return outputs;
}

// Unlike the library's inference, this does not give up quietly: if the shape of the input is
// unknown, dims throws and the graph is not built.
Port Graph::resized_output(const onnx::NodeProto& node) const {
    // Inputs 2 and 3 of a Resize are scales and sizes. Files often write the unused one as an
    // empty tensor, so that counts as left out, just as a missing input does.
    const auto given = [&](int input) -> const Array* {
        const Array* array = input < node.input_size() ? constant(node.input(input)) : nullptr;
        return array != nullptr && !array->values.empty() ? array : nullptr;
    };
    return {node.output(0),
            resized(dims(node.input(0)), integers(node, "axes"), given(2), given(3),
                    text(node, "keep_aspect_ratio_policy", ""))
                .dims,
            type(node.input(0))};
}

// True means that all outputs are in constants_ and the node is not needed any more. False leaves
// constants_ untouched, and add goes on with the node.
bool Graph::fold(const onnx::NodeProto& node, const std::vector<Port>& outputs) {
    // These two need the shape of their input and not its values, so they fold even when the input
    // exists only at run time. For 1x3x224x224, Size gives 150528.
    if (node.op_type() == "Shape" || node.op_type() == "Size") {
        std::optional<Array> shape = shape_of(node);
        if (shape && node.op_type() == "Size")
            shape = Array{{}, shape->type, {static_cast<double>(count(shape->integers()))}};
        if (shape) constants_[node.output(0)] = std::move(*shape);
        return shape.has_value();
    }
    std::vector<const Array*> inputs;
    for (const std::string& name : node.input()) {
        inputs.push_back(name.empty() ? nullptr : constant(name));
        // An empty name is an optional input left out, passed on as null. Any other input without
        // a value means that the node has to wait for run time. A node without inputs passes this
        // loop.
        if (inputs.back() == nullptr && !name.empty()) return false;
    }
    // The results are allocated before they are computed, which takes the shape of each output.
    if (std::ssize(outputs) != node.output_size()) return false;
    std::vector<Array> results;
    for (const Port& port : outputs) results.push_back({port.dims, port.type, std::vector<double>(count(port.dims))});
    try {
        if (!compute(node, inputs, results)) return false;
    } catch (const std::exception& error) {
        // A failure here ends the whole build, whereas an operator that compute does not know
        // merely stays in the net.
        throw std::runtime_error(describe(node) + " cannot be computed: " + error.what());
    }
    for (std::size_t i = 0; i < results.size(); ++i) constants_[outputs[i].name] = std::move(results[i]);
    return true;
}

// Of shapes that are known by now, for example, nobody needs the values.
void Graph::drop_unused_nodes() {
    // Going backwards, all readers of a value have been seen before the node that makes it, so one
    // pass is enough. If a node goes, its inputs are not marked as needed, and whatever fed it
    // alone goes too.
    std::set<std::string> needed;
    for (const Port& port : outputs_) needed.insert(port.name);
    std::vector<onnx::NodeProto> rest;
    for (auto node = nodes_.rbegin(); node != nodes_.rend(); ++node) {
        if (std::none_of(node->output().begin(), node->output().end(),
                         [&](const std::string& name) { return needed.count(name) != 0; }))
            continue;
        needed.insert(node->input().begin(), node->input().end());
        rest.push_back(std::move(*node));
    }
    // rest was gathered from the last node to the first; reading it in reverse restores the
    // running order.
    nodes_.assign(std::make_move_iterator(rest.rbegin()), std::make_move_iterator(rest.rend()));
}

// Training tools write out paddings by nothing, for example.
bool Graph::changes_nothing(const onnx::NodeProto& node) const {
    // An output of the graph has to keep its name, and without this node nothing would produce a
    // value of that name.
    if (is_output(node.output(0))) return false;
    if (node.op_type() == "Identity") return true;
    if (node.op_type() != "Pad") return false;
    // The paddings are an input in newer files and an attribute in older ones. If the input is not
    // constant, the attribute is absent too, pads stays empty and the node is kept.
    const Array* given = node.input_size() > 1 ? constant(node.input(1)) : nullptr;
    const Dims pads = given != nullptr ? given->integers() : integers(node, "pads");
    return !pads.empty() && std::all_of(pads.begin(), pads.end(), [](std::int64_t pad) { return pad == 0; });
}

// What a node Shape gives: all of its input's extents, or those from one axis up to another.
std::optional<Array> Graph::shape_of(const onnx::NodeProto& node) const {
    const std::string& name = node.input(0);
    if (!has_dims(name)) return {};
    const Dims& all = dims(name);
    // Negative places count from the end, and those beyond either end are clamped. With
    // 1x3x224x224 and start -2, start becomes 2, end stays 4, and the result is the two values 224
    // and 224.
    const auto place = [&](const char* axis, std::int64_t otherwise) {
        const std::int64_t given = integer(node, axis, otherwise);
        return std::clamp<std::int64_t>(given < 0 ? given + std::ssize(all) : given, 0, std::ssize(all));
    };
    // An end before the start gives an empty array and not a negative length.
    const std::int64_t start = place("start", 0), end = std::max(start, place("end", std::ssize(all)));
    return Array{{end - start}, onnx::TensorProto::INT64, {all.begin() + start, all.begin() + end}};
}

const Array* Graph::constant(const std::string& name) const {
    const auto found = constants_.find(name);
    return found != constants_.end() ? &found->second : nullptr;
}

bool Graph::has_dims(const std::string& name) const { return constant(name) != nullptr || ports_.count(name) != 0; }

// A value can be in both maps once its node has been computed; the constant is asked first.
// has_dims looks in the same two places, so when it says yes, this does not throw.
const Dims& Graph::dims(const std::string& name) const {
    if (const Array* array = constant(name)) return array->dims;
    const auto found = ports_.find(name);
    if (found == ports_.end()) throw std::runtime_error("the shape of '" + name + "' depends on the data");
    return found->second.dims;
}

// Unlike dims, this does not throw for an unknown value but takes it for FLOAT.
int Graph::type(const std::string& name) const {
    if (const Array* array = constant(name)) return array->type;
    const auto found = ports_.find(name);
    return found != ports_.end() ? found->second.type : int{onnx::TensorProto::FLOAT};
}

// The pointers lead into nodes_ and hold only as long as that vector is not changed. A node that
// reads the value twice is listed once. Values of bypassed nodes have no readers, as add has
// renamed those inputs.
std::vector<const onnx::NodeProto*> Graph::readers(const std::string& name) const {
    std::vector<const onnx::NodeProto*> all;
    for (const onnx::NodeProto& node : nodes_)
        if (std::find(node.input().begin(), node.input().end(), name) != node.input().end()) all.push_back(&node);
    return all;
}

bool Graph::is_output(const std::string& name) const {
    return std::any_of(outputs_.begin(), outputs_.end(), [&](const Port& port) { return port.name == name; });
}

std::string describe(const onnx::NodeProto& node) {
    // Names of nodes are optional in ONNX, so the first output stands in for a missing one.
    return node.op_type() + " '" + (node.name().empty() ? node.output(0) : node.name()) + "'";
}

const onnx::AttributeProto* attribute(const onnx::NodeProto& node, const std::string& name) {
    for (const auto& candidate : node.attribute())
        if (candidate.name() == name) return &candidate;
    return nullptr;
}

// The fallback serves absent attributes alone. One that is present but of another kind gives
// protobuf's default, 0.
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

// An absent list and an empty one look the same to the caller; ask attribute to tell them apart.
Dims integers(const onnx::NodeProto& node, const std::string& name) {
    const auto* found = attribute(node, name);
    return found != nullptr ? Dims(found->ints().begin(), found->ints().end()) : Dims{};
}

} // namespace nyxe::tools
