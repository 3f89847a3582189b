// An ONNX file as netpack sees it: nodes in the order in which they run, and everything that is known before they do.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "netpack/array.h"
#include "netpack/onnx.h"

namespace nyxe::tools {

struct Port {
    std::string name;
    Dims dims;
    int type; // onnx::TensorProto::DataType
};

class Graph {
public:
    // `constants` give values to inputs of the graph, `shapes` the sizes that the file leaves open. Nodes of constants
    // alone are computed and gone, as are those that no output needs.
    Graph(onnx::ModelProto model, const std::map<std::string, Array>& constants,
          const std::map<std::string, Dims>& shapes = {});

    const std::vector<onnx::NodeProto>& nodes() const { return nodes_; }
    const std::vector<Port>& inputs() const { return inputs_; } // but for constants
    const std::vector<Port>& outputs() const { return outputs_; }
    std::int64_t opset() const { return opset_; }

    // Null when the value exists only while the net runs.
    const Array* constant(const std::string& name) const;
    // Throws when the shape is not known.
    const Dims& dims(const std::string& name) const;
    int type(const std::string& name) const;
    // The nodes that read a value, and whether it is an output of the graph.
    std::vector<const onnx::NodeProto*> readers(const std::string& name) const;
    bool is_output(const std::string& name) const;

private:
    bool has_dims(const std::string& name) const;
    void read_inputs(const onnx::GraphProto& graph, const std::map<std::string, Dims>& shapes);
    void add(onnx::NodeProto node);
    std::vector<Port> infer_outputs(onnx::NodeProto& node) const;
    Port resized_output(const onnx::NodeProto& node) const;
    bool fold(const onnx::NodeProto& node, const std::vector<Port>& outputs);
    bool changes_nothing(const onnx::NodeProto& node) const;
    std::optional<Array> shape_of(const onnx::NodeProto& node) const;
    void join_normalisations();
    void drop_unused_nodes();

    std::int64_t opset_ = 0;
    std::vector<onnx::NodeProto> nodes_;
    std::vector<Port> inputs_, outputs_;
    std::map<std::string, Array> constants_;
    std::map<std::string, Port> ports_;       // all values whose shape is known
    std::map<std::string, std::string> same_; // values of nodes that are gone, and where they are now
};

// Attributes of a node, or what they are when absent.
const onnx::AttributeProto* attribute(const onnx::NodeProto& node, const std::string& name);
std::int64_t integer(const onnx::NodeProto& node, const std::string& name, std::int64_t otherwise);
float real(const onnx::NodeProto& node, const std::string& name, float otherwise);
std::string text(const onnx::NodeProto& node, const std::string& name, const std::string& otherwise);
Dims integers(const onnx::NodeProto& node, const std::string& name);

// An operator and the name of a node, for messages.
std::string describe(const onnx::NodeProto& node);

// Computes a node of constants; null: left out. Its outputs come with their shapes and types. False when it is of a
// kind that this does not know.
bool compute(const onnx::NodeProto& node, const std::vector<const Array*>& inputs, std::vector<Array>& outputs);

} // namespace nyxe::tools
