/*
 * Turns an ONNX graph into a model for the engine. Packer walks the graph once: inputs first, then
 * the nodes in graph order, then the outputs, after which the writer finishes the model. Each
 * node's operator function works through a Node, which looks up values by their ONNX names, adds
 * layers to the shared writer and stores results under names that later nodes read. A node may
 * also take over its only reader, which the walk then skips. Exceptions from an operator function
 * leave as one message that names the node.
 */
#include "netpack/packer.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <stdexcept>

#include "engine/core/catalogue.h"
#include "engine/layers/arrangement.h"
#include "engine/layers/convolution.h"
#include "engine/layers/resampling.h"
#include "netpack/operators/views.h"

namespace nyxe::tools {

using namespace engine;

namespace {

// Names its node already.
struct Refusal : std::runtime_error {
    using std::runtime_error::runtime_error;
};

} // namespace

// Holds the state of one run. Node is a friend because its methods read and change the maps and
// the writer directly.
class Packer {
public:
    Packer(const Graph& graph, const PackOptions& options)
        : graph_(graph), half_(options.half), on_gpu_(options.runner == kRunnerOpenCl),
          writer_(options.runner, options.half) {}

    PackedNet pack() {
        for (const Port& port : graph_.inputs()) add_input(port);
        // A node finds its inputs in values_ only if their producers came before it, so the
        // graph's order has to follow the data. The check of taken_ happens at each step because
        // earlier nodes add to it during the walk.
        for (const onnx::NodeProto& node : graph_.nodes())
            if (taken_.count(&node) == 0) express(node);
        for (const Port& port : graph_.outputs()) add_output(port);
        try {
            return {writer_.finish(), graph_.inputs(), graph_.outputs(), precise_};
        } catch (const MissingOperator& error) {
            // The writer knows layers only by offset. makers_ leads back to the ONNX node or
            // input, so that the message names something the user can find in the model; a layer
            // without an entry lets the error through unchanged.
            const auto maker = makers_.find(error.layer);
            if (maker == makers_.end()) throw;
            throw MissingOperator(maker->second + " cannot run on the " + (on_gpu_ ? "GPU" : "processor") + ": " +
                                      error.what(),
                                  error.layer);
        }
    }

private:
    friend class Node;

    // Callers see the axes of inputs and outputs.
    static void check_rank(const Port& port) {
        if (port.dims.size() > 5) throw std::runtime_error("'" + port.name + "' has more than five dimensions");
    }

    void add_input(const Port& port) {
        check_rank(port);
        TensorForm form = form_of(port.dims);
        const auto readers = graph_.readers(port.name);
        // The input stays in bytes only if every reader accepts them; a single other reader makes
        // it a tensor of the form's default type. The test for no readers is needed because all_of
        // is true for an empty list.
        const bool bytes = port.type == onnx::TensorProto::UINT8 && !readers.empty() &&
                           std::all_of(readers.begin(), readers.end(), [](const onnx::NodeProto* node) {
                               const Operator* known = find_operator(node->op_type());
                               return known != nullptr && known->takes_bytes;
                           });
        if (bytes) form.type = kU8;
        values_[port.name] = writer_.input(form);
        makers_[writer_.tensor_at(values_[port.name]).producer] = "the input '" + port.name + "'";
    }

    void express(const onnx::NodeProto& proto) {
        Node node(*this, proto);
        const Operator* known = find_operator(proto.op_type());
        if (known == nullptr) node.refuse("no layer expresses it");
        // Both belong to one node and are reset here, or the layers of the node before would be
        // counted as this one's.
        added_.clear();
        needs_floats_ = false;
        try {
            known->express(node);
        } catch (const Refusal&) {
            // A Refusal is a runtime_error too, so this handler must come first; otherwise the
            // node's description would stand in the message twice.
            throw;
        } catch (const std::exception& error) {
            node.refuse(error.what());
        }
        // Runs after the operator function, so it covers all layers the node added, also those
        // from before its call of needs_floats() and the reshapes that as() and give() insert.
        if (needs_floats_) precise_.insert(added_.begin(), added_.end());
        // Catches an operator function that did not give an output which is still needed. After a
        // fusion the node's own first output has no value, but its only reader is in taken_, so it
        // does not count as read.
        for (const std::string& name : proto.output())
            if (!name.empty() && values_.count(name) == 0 && is_read(name))
                node.refuse("its output '" + name + "' is not available");
    }

    // By a node that still has to be expressed.
    bool is_read(const std::string& name) const {
        const auto readers = graph_.readers(name);
        return std::any_of(readers.begin(), readers.end(),
                           [&](const onnx::NodeProto* reader) { return taken_.count(reader) == 0; });
    }

    void add_output(const Port& port) {
        check_rank(port);
        const auto found = values_.find(port.name);
        if (found == values_.end())
            throw std::runtime_error("the output '" + port.name + "' is the same for all inputs");
        writer_.output(found->second);
    }

    const Graph& graph_;
    const bool half_, on_gpu_;
    NetWriter writer_;
    // By ONNX name. Holds inputs, results of nodes and constants that input() turned into tensors.
    std::map<std::string, Value> values_;
    std::set<const onnx::NodeProto*> taken_;
    std::set<std::uint32_t> precise_;             // layers
    std::vector<std::uint32_t> added_;            // by the node that is being expressed
    bool needs_floats_ = false;                   // that node
    std::map<std::uint32_t, std::string> makers_; // whom layers belong to, for messages
};

namespace {

// Compares all five axes and the layout, but not the type.
bool same_form(const KelN_Tensor& tensor, const Shape& shape, std::uint32_t layout) {
    return tensor.layout == layout && std::equal(shape.begin(), shape.end(), tensor.shape);
}

} // namespace

// Multiplies in 64 bits, as the product of five 32-bit sizes can exceed 32 bits.
std::uint64_t elements(const std::uint32_t* shape) {
    std::uint64_t all = 1;
    for (int axis = 0; axis < 5; ++axis) all *= shape[axis];
    return all;
}

// Up to four dimensions are aligned at the end: {8, 10} becomes N=1, C=1, H=8, W=10, and a scalar
// becomes all ones. Five such as {1, 2, 3, 4, 5} become N=1, C=2, H=4, W=5, D=3. With more, all
// but the last three are multiplied: {2, 3, 4, 5, 6, 7} is seen as {24, 5, 6, 7}.
TensorForm form_of(const Dims& dims) {
    if (dims.size() > 5) { // the first ones as one: elements stay in their order
        const auto rest = dims.end() - 3;
        Dims four{static_cast<std::int64_t>(count({dims.begin(), rest}))};
        four.insert(four.end(), rest, dims.end());
        return form_of(four);
    }
    std::uint32_t all[5] = {1, 1, 1, 1, 1};
    const std::size_t width = std::max<std::size_t>(dims.size(), 4);
    for (std::size_t i = 0; i < dims.size(); ++i) {
        // Refuses empty axes as well as negative sizes, so the casts below cannot change a value.
        if (dims[i] < 1 || dims[i] > INT32_MAX)
            throw std::runtime_error("a tensor of " + to_string(dims) + " elements");
        all[width - dims.size() + i] = static_cast<std::uint32_t>(dims[i]);
    }
    TensorForm form;
    if (dims.size() == 5) {
        form.layout = kPlanar5D;
        form.shape = {all[0], all[1], all[3], all[4], all[2]}; // the depth comes last in the engine
    } else {
        form.shape = {all[0], all[1], all[2], all[3], 1};
    }
    return form;
}

void Layer::constant(const Shape& shape, const std::vector<float>& data) {
    TensorForm form;
    form.shape = shape;
    if (elements(shape.data()) != data.size()) throw std::runtime_error("a constant has another size than its shape");
    constant(form, data.data());
}

// The pointer brings no length along: the caller must provide as many elements of the form's type
// as its shape has. Only the overload for floats compares the two.
void Layer::constant(const TensorForm& form, const void* data) { writer_.constant(offset_, form, data); }

Value Layer::output(std::uint32_t index) {
    writer_.infer_shape(offset_);
    return writer_.output_of(offset_, index);
}

std::int64_t Node::opset() const { return packer_.graph_.opset(); }

// The texts are applied in a cycle, so with three texts a list of six must hold them twice in the
// same order. A missing or empty list passes. `texts` must not be empty when the list has entries,
// because its size is the divisor.
bool Node::repeats(const char* name, const std::vector<std::string>& texts) const {
    const onnx::AttributeProto* list = attribute(proto_, name);
    for (int i = 0; list != nullptr && i < list->strings_size(); ++i)
        if (list->strings(i) != texts[static_cast<std::size_t>(i) % texts.size()]) return false;
    return true;
}

// Null stands both for an input left out and for one that is not known yet; has() tells them
// apart.
const Array* Node::constant(std::size_t input) const {
    return has(input) ? packer_.graph_.constant(proto_.input(static_cast<int>(input))) : nullptr;
}

const Array& Node::known(std::size_t input, const char* what) const {
    const Array* array = constant(input);
    if (array == nullptr)
        refuse(std::string("its ") + what + " must be known when the net is packed, as by --constant");
    return *array;
}

Value Node::input(std::size_t index) {
    if (!has(index)) refuse("it lacks input " + std::to_string(index));
    const std::string& name = proto_.input(static_cast<int>(index));
    if (const auto found = packer_.values_.find(name); found != packer_.values_.end()) return found->second;
    const Array* known = constant(index);
    if (known == nullptr) refuse("its input '" + name + "' is not available");
    // The right side of an assignment is evaluated first, so make() searches values_ before this
    // name is in it. Storing the result lets later readers of the same constant share one tensor.
    return packer_.values_[name] = make(*known);
}

// Any value there is, times 0, plus the constant.
Value Node::make(const Array& array) {
    const auto is_float = [&](const auto& pair) { return tensor(pair.second).type != kU8; };
    // Prefers a value among the node's own inputs, the last that is not in bytes, and otherwise
    // takes the first such value by name. Without one there is nothing to derive the tensor from,
    // and the node is refused.
    auto any = packer_.values_.end();
    for (const std::string& name : proto_.input())
        if (const auto found = packer_.values_.find(name); found != packer_.values_.end() && is_float(*found))
            any = found;
    if (any == packer_.values_.end()) any = std::find_if(packer_.values_.begin(), any, is_float);
    if (any == packer_.values_.end()) refuse("all of its inputs are known");
    // Lays all elements along the width, so that one cut before element 1 separates the first from
    // the rest. A value of a single element needs no cut, and the second piece would be empty.
    Value one = as(any->second, {1, 1, 1, static_cast<std::uint32_t>(elements(tensor(any->second).shape)), 1});
    if (tensor(one).shape[kW] > 1) {
        Layer first = layer(KelN_OpType::Slice, {one}, 2);
        first.parameters<KelN_SliceLayer>().axis = kW;
        first.parameters<KelN_SliceLayer>().count = 2;
        first.parameters<KelN_SliceLayer>().points[0] = 1;
        one = first.output();
    }
    // The one element is repeated over as many channels as the constant has elements; the factor 0
    // cancels it and each channel gets its own addend. A constant of {2, 3} passes through {1, 6,
    // 1, 1} and ends as H=2, W=3.
    const auto size = static_cast<std::int64_t>(array.values.size());
    Layer all = layer(KelN_OpType::Tile, {one});
    const std::int32_t shape[] = {1, static_cast<std::int32_t>(size), 1, 1};
    std::copy_n(shape, 4, all.parameters<KelN_TileLayer>().shape);
    const Array nothing{{}, 1, {0}}, values{{size, 1, 1}, 1, array.values};
    const TensorForm form = form_of(array.dims);
    return as(scale(*this, all.output(), {1, size, 1, 1}, &nothing, &values), form.shape, form.layout);
}

const Dims& Node::dims(std::size_t input) const { return packer_.graph_.dims(proto_.input(static_cast<int>(input))); }

int Node::input_type(std::size_t input) const { return packer_.graph_.type(proto_.input(static_cast<int>(input))); }

const Dims& Node::output_dims(std::size_t output) const {
    return packer_.graph_.dims(proto_.output(static_cast<int>(output)));
}

const KelN_Tensor& Node::tensor(Value value) const { return packer_.writer_.tensor_at(value); }

// Nodes add their layers through here, which records each one in makers_ for messages and in
// added_ for needs_floats(). The output tensors are made first because the layer refers to them;
// their shapes are settled only by Layer::output().
Layer Node::layer(KelN_OpType type, std::span<const Value> inputs, std::uint32_t outputs, const TensorForm& form) {
    std::vector<Value> made;
    for (std::uint32_t i = 0; i < outputs; ++i) made.push_back(packer_.writer_.tensor(form));
    const std::uint32_t added = packer_.writer_.layer(type, inputs, made);
    packer_.makers_[added] = describe(proto_);
    packer_.added_.push_back(added);
    return {packer_.writer_, added};
}

// Returns the value itself if shape and layout already fit, so asking for a view costs no layer
// then. Otherwise a Reshape is added, which needs equal numbers of elements.
Value Node::as(Value value, const Shape& shape, std::uint32_t layout) {
    const KelN_Tensor& from = tensor(value);
    if (same_form(from, shape, layout)) return value;
    if (elements(from.shape) != elements(shape.data())) refuse("its shapes do not agree");
    TensorForm form;
    form.type = from.type;
    form.layout = layout;
    // Scale and zero point go along with the type, so that quantised elements keep their meaning
    // in the new shape.
    form.scale = from.scale;
    form.zero_point = from.zero_point;
    Layer reshape = layer(KelN_OpType::Reshape, {value}, 1, form);
    auto& parameters = reshape.parameters<KelN_ReshapeLayer>();
    std::copy_n(shape.begin(), 4, parameters.shape);
    parameters.order = layout;
    parameters.depth = shape[kD];
    return reshape.output();
}

bool Node::is_half() const { return packer_.half_; }

void Node::needs_floats() { packer_.needs_floats_ = true; }

// After a fusion the first output is that of the last node taken over, so every take_ method has
// to be called before this one. Further outputs remain the node's own. An empty name marks an
// optional output that the model leaves out.
void Node::give(Value value, std::size_t output) {
    const std::string& name = (output == 0 && last_ != nullptr ? *last_ : proto_).output(static_cast<int>(output));
    if (name.empty()) return;
    const TensorForm form = form_of(packer_.graph_.dims(name));
    packer_.values_[name] = as(value, form.shape, form.layout);
}

// If it takes the output as this input.
const onnx::NodeProto* Node::only_reader(int input) const {
    // Starts behind the last node taken over, which allows chains: a convolution can take a
    // normalisation and then the activation that follows it.
    const std::string& name = (last_ != nullptr ? *last_ : proto_).output(0);
    const auto readers = packer_.graph_.readers(name);
    // A fusion makes the value in between disappear. It must therefore have no second reader and
    // not be an output of the graph.
    const bool found = readers.size() == 1 && !packer_.graph_.is_output(name) && input < readers[0]->input_size() &&
                       readers[0]->input(input) == name;
    return found ? readers[0] : nullptr;
}

void Node::take(const onnx::NodeProto& reader) {
    packer_.taken_.insert(&reader);
    last_ = &reader;
}

// Returns code 0 and takes nothing if there is no activation that fits.
Fused Node::take_activation(std::size_t channels, std::size_t axis) {
    const onnx::NodeProto* reader = only_reader();
    if (reader == nullptr) return {};
    Fused fused;
    // Clip has its bounds as inputs or as attributes, depending on the opset. What is missing, not
    // known or not a single number becomes NAN, which equals nothing, so the comparisons with 0
    // and 6 fail and the Clip stays a node of its own.
    const auto bound = [&](int index, const char* name) {
        const Array* array = index < reader->input_size() ? packer_.graph_.constant(reader->input(index)) : nullptr;
        return array != nullptr && array->values.size() == 1 ? static_cast<float>(array->values[0])
                                                             : tools::real(*reader, name, NAN);
    };
    if (reader->op_type() == "Relu") {
        fused.code = kReluActivation;
    } else if (reader->op_type() == "Clip" && bound(1, "min") == 0 && bound(2, "max") == 6) {
        fused.code = kRelu6Activation;
    } else if (reader->op_type() == "LeakyRelu") {
        fused = {kPReluActivation, std::vector<float>(channels, tools::real(*reader, "alpha", 0.01f))};
    } else if (reader->op_type() == "PRelu") {
        const Array* slopes = packer_.graph_.constant(reader->input(1));
        // ONNX aligns slopes with the last axes. For a value of {1, 64, 56, 56} with channels on
        // axis 1, three axes count from there, so slopes of {64, 1, 1} are one per channel, while
        // {64} would belong to the width and is not taken. A single channel accepts one slope in
        // any shape.
        const std::size_t behind = packer_.graph_.dims(reader->input(0)).size() - axis;
        const bool by_channel =
            slopes != nullptr && slopes->values.size() == channels &&
            (channels == 1 || (slopes->dims.size() == behind && slopes->dims[0] == std::int64_t(channels)));
        if (!by_channel) return {};
        fused = {kPReluActivation, slopes->floats()};
    } else {
        return {};
    }
    take(*reader);
    return fused;
}

// Takes only a normalisation for inference whose scale, offset, mean and variance are all known
// and equally long.
std::optional<Node::Normalisation> Node::take_normalisation() {
    const onnx::NodeProto* reader = only_reader();
    if (reader == nullptr || reader->op_type() != "BatchNormalization" || reader->input_size() != 5 ||
        tools::integer(*reader, "training_mode", 0) != 0)
        return {};
    const Array* parts[4];
    for (int i = 0; i < 4; ++i) {
        parts[i] = packer_.graph_.constant(reader->input(i + 1));
        if (parts[i] == nullptr || parts[i]->values.size() != parts[0]->values.size()) return {};
    }
    const double epsilon = tools::real(*reader, "epsilon", 1e-5f);
    Normalisation result;
    for (std::size_t c = 0; c < parts[0]->values.size(); ++c) {
        // Rewrites (x - mean) / sqrt(variance + epsilon) * scale + offset as x * factor + addend.
        // With scale 2, offset 1, mean 3, variance 4 and epsilon left aside, the factor is 1 and
        // the addend 1 - 3 * 1 = -2; x = 5 gives 3 either way.
        const double factor = parts[0]->values[c] / std::sqrt(parts[3]->values[c] + epsilon);
        result.factors.push_back(static_cast<float>(factor));
        result.offsets.push_back(static_cast<float>(parts[1]->values[c] - parts[2]->values[c] * factor));
    }
    take(*reader);
    return result;
}

std::vector<float> Node::take_addends(std::size_t columns) {
    // The sum may have the node's result on either side; the other side must be the constant.
    for (int i = 0; i < 2; ++i) {
        const onnx::NodeProto* reader = only_reader(i);
        if (reader == nullptr || reader->op_type() != "Add") continue;
        const Array* known = packer_.graph_.constant(reader->input(1 - i));
        // The constant must vary along the last axis alone: for 8 columns {8} and {1, 8} fit, {8,
        // 1} does not. The sum must also keep the shape, as {1, 1, 8} added to {4, 8} would give
        // {1, 4, 8}.
        if (known == nullptr || known->values.size() != columns || known->dims.empty() ||
            known->dims.back() != static_cast<std::int64_t>(columns) ||
            packer_.graph_.dims(reader->output(0)) != output_dims())
            continue;
        take(*reader);
        return known->floats();
    }
    return std::vector<float>(columns);
}

void Node::refuse(const std::string& why) const { throw Refusal(describe(proto_) + " cannot be expressed: " + why); }

// Searches the families in this order and returns the first row that matches, so a type listed in
// two of them is expressed by the earlier one.
const Operator* find_operator(const std::string& type) {
    for (const Operators& family :
         {kConvolutionOperators, kProductOperators, kPoolingOperators, kElementwiseOperators, kFunctionOperators,
          kArrangementOperators, kSelectionOperators, kStatisticsOperators, kRecurrentOperators, kResamplingOperators})
        for (const Operator& row : family)
            if (type == row.type) return &row;
    return nullptr;
}

PackedNet pack(const Graph& graph, const PackOptions& options) { return Packer(graph, options).pack(); }

} // namespace nyxe::tools
