// Writes small networks as training tools do, and runs them.
#pragma once

#include <map>

#include "netpack/packer.h"
#include "netrun/net_run.h"
#include "netrun/quantise.h"

namespace nyxe::tools {

using Numbers = std::vector<double>;

// Builds a small ONNX graph in memory, packs it and runs it with one input. Calls to node() append
// in the order in which they are made, while constants stay in a map beside the graph and reach it
// only when pack() builds a Graph. Each run() packs anew, quantises if asked to, and returns the
// values of the first output.
inline Array integers(const Numbers& values) { return {{std::ssize(values)}, onnx::TensorProto::INT64, values}; }

// One input, `x`, and one output, `y`. Sizes below 0 are open.
class Model {
public:
    Model(const Dims& in, const Dims& out, int type = onnx::TensorProto::FLOAT,
          int in_type = onnx::TensorProto::FLOAT) {
        proto_.set_ir_version(8);
        // opset() changes entry 0, so this entry has to exist from the start.
        proto_.add_opset_import()->set_version(13);
        describe(*proto_.mutable_graph()->add_input(), "x", in, in_type);
        describe(*proto_.mutable_graph()->add_output(), "y", out, type);
    }

    // Each list of numbers is stored both as a single number, its first, and as a list: {"group",
    // {3}} gives i = 3 and ints = [3]. A list therefore needs at least one value. An empty input
    // name leaves out an optional input, as ONNX defines it.
    Model& node(const char* type, std::initializer_list<const char*> inputs, const char* output,
                const std::map<std::string, Dims>& attributes = {},
                const std::map<std::string, std::string>& texts = {}) {
        onnx::NodeProto& node = *proto_.mutable_graph()->add_node();
        node.set_op_type(type);
        for (const char* input : inputs) node.add_input(input);
        node.add_output(output);
        for (const auto& [name, values] : attributes) {
            onnx::AttributeProto& attribute = *node.add_attribute();
            attribute.set_name(name);
            attribute.set_i(values[0]);
            for (const std::int64_t value : values) attribute.add_ints(value);
        }
        for (const auto& [name, text] : texts) {
            onnx::AttributeProto& attribute = *node.add_attribute();
            attribute.set_name(name);
            attribute.set_s(text);
        }
        return *this;
    }
    // An attribute of the node before that is no whole number.
    Model& real(const char* name, float value) {
        // It belongs to the node added last, so a call to node() has to come first.
        onnx::GraphProto& graph = *proto_.mutable_graph();
        onnx::AttributeProto& attribute = *graph.mutable_node(graph.node_size() - 1)->add_attribute();
        attribute.set_name(name);
        attribute.set_f(value);
        return *this;
    }
    Model& opset(std::int64_t version) {
        proto_.mutable_opset_import(0)->set_version(version);
        return *this;
    }
    Model& constant(const char* name, const Array& array) {
        // A second array under the same name replaces the first.
        constants_[name] = array;
        return *this;
    }

    // As it comes from a file.
    onnx::ModelProto file() const {
        // Only the copy gets a name. Arrays given to constant() are not part of it, since they
        // never enter proto_.
        onnx::ModelProto model = proto_;
        model.mutable_graph()->set_name("net");
        return model;
    }

    PackedNet pack(const std::map<std::string, Dims>& shapes = {}, std::uint32_t runner = engine::kRunnerCpu) const {
        // The qualifier is needed because the member pack() hides the function of the namespace.
        return tools::pack(Graph(proto_, constants_, shapes), {runner});
    }

    // As a net of floats, or as one of bytes that was calibrated with this input.
    Numbers run(const Numbers& input, bool bytes = false, std::uint32_t runner = engine::kRunnerCpu) const {
        return run(pack({}, runner), input, bytes);
    }
    Numbers run(const Numbers& input, const std::map<std::string, Dims>& shapes) const {
        return run(pack(shapes), input, false);
    }

private:
    static Numbers run(PackedNet packed, const Numbers& input, bool bytes) {
        // The extents come from the packed net, so the input needs as many values as they multiply
        // to.
        const Array array{packed.inputs[0].dims, onnx::TensorProto::FLOAT, input};
        if (bytes) {
            std::vector<Range> ranges;
            NetRun net(packed);
            net.set_input(0, array);
            net.measure(ranges);
            packed = quantise(packed, ranges);
        }
        NetRun net(packed);
        net.set_input(0, array);
        net.run();
        return net.output(0).values;
    }

    static void describe(onnx::ValueInfoProto& port, const char* name, const Dims& dims, int type) {
        port.set_name(name);
        auto& tensor = *port.mutable_type()->mutable_tensor_type();
        tensor.set_elem_type(type);
        for (const std::int64_t extent : dims) {
            auto& dim = *tensor.mutable_shape()->add_dim();
            // An open side gets a name in place of a number; 0 still counts as a number.
            extent < 0 ? dim.set_dim_param("side") : dim.set_dim_value(extent);
        }
    }

    onnx::ModelProto proto_;
    std::map<std::string, Array> constants_;
};

} // namespace nyxe::tools
