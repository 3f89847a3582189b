// How netpack expresses an ONNX node in layers of the engine.
//
// Every ONNX operator that it knows is a row in the table of a family, a file under operators/ that the family's owner
// fills. Its function gets the node, adds layers, and names what they compute:
//
//   void relu(Node& node) { node.give(node.layer(KelN_OpType::ReLU, {node.input(0)}).output()); }
//
//   void convolution(Node& node) {
//       Layer layer = node.layer(KelN_OpType::Conv, {node.as(node.input(0), {n, c, h, w})});
//       layer.parameters<KelN_ConvLayer>().kernel_h = ...;      // before output(), which infers the shape
//       layer.constant({outputs, inputs, h, w}, weights);       // in the layer's order
//       node.give(layer.output());
//   }
//
// A value of up to four dimensions stands in the engine's N, C, H, W with leading ones; one of five in N, C, H, W, D
// with the layout kPlanar5D. `give` brings a result back to that form, `as` gives any other view. What cannot be
// expressed ends with node.refuse("why"). The walk through ONNX's own tests (tests/netpack) runs every listed test
// whose operators all have a row: there is nothing else to enable.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "engine/writer/net_writer.h"
#include "netpack/graph.h"

namespace nyxe::tools {

// A tensor that exists while the net runs: its offset in the image.
using Value = std::uint32_t;

// An activation that the layer before it applies.
struct Fused {
    std::uint32_t code = 0; // as in KelN_ConvLayer::activation
    std::vector<float> slopes;
};

class Packer;

class Layer {
public:
    Layer(engine::NetWriter& writer, std::uint32_t offset) : writer_(writer), offset_(offset) {}

    template <class Record> Record& parameters() { return writer_.parameters<Record>(offset_); }
    // Constants come in the layer's order. `data` have the type that the form names.
    void constant(const engine::Shape& shape, const std::vector<float>& data);
    void constant(const engine::TensorForm& form, const void* data);
    // Infers the layer's shapes from its inputs and parameters.
    Value output(std::uint32_t index = 0);

private:
    engine::NetWriter& writer_;
    std::uint32_t offset_;
};

class Node {
public:
    Node(Packer& packer, const onnx::NodeProto& proto) : packer_(packer), proto_(proto) {}

    const std::string& type() const { return proto_.op_type(); }
    std::int64_t opset() const;

    // Attributes.
    std::int64_t integer(const char* name, std::int64_t otherwise) const {
        return tools::integer(proto_, name, otherwise);
    }
    float real(const char* name, float otherwise) const { return tools::real(proto_, name, otherwise); }
    std::string text(const char* name, const char* otherwise) const { return tools::text(proto_, name, otherwise); }
    Dims integers(const char* name) const { return tools::integers(proto_, name); }
    // Whether a list that may be left out repeats these texts and nothing else.
    bool repeats(const char* name, const std::vector<std::string>& texts) const;

    // Inputs may be left out. Those that are known now are constants, the others values.
    std::size_t inputs() const { return static_cast<std::size_t>(proto_.input_size()); }
    bool has(std::size_t input) const { return input < inputs() && !proto_.input(static_cast<int>(input)).empty(); }
    const Array* constant(std::size_t input) const;                // null: not known now
    const Array& known(std::size_t input, const char* what) const; // refuses what is not known now
    Value input(std::size_t index);                                // makes a tensor of a constant
    const Dims& dims(std::size_t input) const;
    int input_type(std::size_t input) const; // onnx::TensorProto::DataType
    std::size_t outputs() const { return static_cast<std::size_t>(proto_.output_size()); }
    const Dims& output_dims(std::size_t output = 0) const;

    // A layer with new tensors as its outputs. `form` says their type; shapes are inferred.
    Layer layer(engine::KelN_OpType type, std::span<const Value> inputs, std::uint32_t outputs = 1,
                const engine::TensorForm& form = {});
    Layer layer(engine::KelN_OpType type, std::initializer_list<Value> inputs, std::uint32_t outputs = 1,
                const engine::TensorForm& form = {}) {
        return layer(type, std::span<const Value>(inputs.begin(), inputs.size()), outputs, form);
    }
    // The elements of a value in another shape; N, C, H, W.
    Value as(Value value, const engine::Shape& shape, std::uint32_t layout = engine::kPlanar);
    const engine::KelN_Tensor& tensor(Value value) const;

    // A known tensor for layers that take only those that exist while the net runs.
    Value make(const Array& array);

    // Whether tensors of floats have 16 bits.
    bool is_half() const;
    // Bytes are too coarse for this node's layers.
    void needs_floats();

    // What the node computes.
    void give(Value value, std::size_t output = 0);

    // If the only reader of this node's output is an activation that layers can apply themselves, takes it over.
    // `axis` is that of the channels in the ONNX shape.
    Fused take_activation(std::size_t channels, std::size_t axis = 1);
    // The same for a batch normalisation: factors and offsets of the channels.
    struct Normalisation {
        std::vector<float> factors, offsets;
    };
    std::optional<Normalisation> take_normalisation();
    // The same for a sum with numbers for the last axis; zeros if there is none.
    std::vector<float> take_addends(std::size_t columns);

    [[noreturn]] void refuse(const std::string& why) const;

private:
    const onnx::NodeProto* only_reader(int input = 0) const;
    void take(const onnx::NodeProto& reader);

    Packer& packer_;
    const onnx::NodeProto& proto_;
    const onnx::NodeProto* last_ = nullptr; // the last node that this one took over
};

struct Operator {
    const char* type;
    void (*express)(Node& node);
    bool takes_bytes = false; // inputs of the graph that only such nodes read stay 8-bit tensors
};
using Operators = std::span<const Operator>;

extern const Operators kConvolutionOperators, kProductOperators, kPoolingOperators, kElementwiseOperators,
    kFunctionOperators, kArrangementOperators, kSelectionOperators, kStatisticsOperators, kRecurrentOperators,
    kResamplingOperators;

// Null when netpack does not know the operator.
const Operator* find_operator(const std::string& type);

// A model with what its ONNX file says of its inputs and outputs.
struct PackedNet {
    engine::Model model;
    std::vector<Port> inputs, outputs;
    std::set<std::uint32_t> precise = {}; // layers that must stay in floats when others become bytes
};

struct PackOptions {
    std::uint32_t runner = engine::kRunnerCpu;
    bool half = false; // tensors and weights of 16 bits, for the GPU
};

// Throws std::runtime_error with one line that says what cannot be expressed, and where.
PackedNet pack(const Graph& graph, const PackOptions& options);

std::uint64_t elements(const std::uint32_t* shape);

// Where a value of these dimensions stands in the engine.
engine::TensorForm form_of(const Dims& dims);

} // namespace nyxe::tools
