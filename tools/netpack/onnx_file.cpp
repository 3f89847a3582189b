/*
 * Parses an ONNX file and hands the model on only after `check` has accepted it. `check` first
 * tests the attributes that serve as divisors, then goes one of two ways: a model within the
 * versions that the linked library knows goes through the library's checker, a newer one through
 * `check_newer`, which tests the order of the nodes and the inputs they need.
 */
#include "netpack/onnx_file.h"

#include <algorithm>
#include <fstream>
#include <set>
#include <stdexcept>

#include "netpack/graph.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wextra"
#pragma GCC diagnostic ignored "-Wshadow"
#include <onnx/checker.h>
#pragma GCC diagnostic pop

namespace nyxe::tools {
namespace {

// The version of ONNX's default operator set, which goes by two names. It is 0 if the model
// imports neither, and the last import wins if there are several.
int opset_of(const onnx::ModelProto& model) {
    std::int64_t opset = 0;
    for (const auto& import : model.opset_import())
        if (import.domain().empty() || import.domain() == "ai.onnx") opset = import.version();
    // Clamped before it is narrowed: 2^32 + 1 would otherwise become 1 and pass for an old
    // version.
    return static_cast<int>(std::clamp<std::int64_t>(opset, 0, INT32_MAX));
}

// What holds in every version. The library would refuse what newer ones have added.
void check_newer(const onnx::GraphProto& graph, int opset) {
    // An empty name marks an optional input that is left out, so it counts as known.
    std::set<std::string> known = {""};
    for (const auto& value : graph.input()) known.insert(value.name());
    for (const auto& tensor : graph.initializer()) known.insert(tensor.name());
    for (const onnx::NodeProto& node : graph.node()) {
        if (node.output_size() == 0) throw std::runtime_error("a node " + node.op_type() + " gives nothing");
        // Null for an operator that the library does not know; then only the order is tested.
        const onnx::OpSchema* schema = onnx::OpSchemaRegistry::Schema(node.op_type(), opset, node.domain());
        if (schema != nullptr && node.input_size() < schema->min_input())
            throw std::runtime_error(describe(node) + " lacks an input");
        for (int i = 0; i < node.input_size(); ++i) {
            if (known.count(node.input(i)) == 0)
                throw std::runtime_error(describe(node) + " comes before its input '" + node.input(i) + "'");
            // The count above misses gaps: with two needed inputs, {"x", ""} has the right length
            // but lacks the second.
            if (schema != nullptr && i < schema->min_input() && node.input(i).empty())
                throw std::runtime_error(describe(node) + " lacks an input");
        }
        // Added only after the node's inputs are tested, so a node that reads its own output is
        // refused.
        known.insert(node.output().begin(), node.output().end());
    }
}

// The library divides by them.
void check_steps(const onnx::GraphProto& graph) {
    for (const onnx::NodeProto& node : graph.node())
        for (const char* name : {"blocksize", "dilations", "group", "kernel_shape", "strides"}) {
            const onnx::AttributeProto* found = attribute(node, name);
            if (found == nullptr) continue;
            // The type in the model decides, not the name, so a stride stored as a single integer
            // is tested as well.
            const bool one = found->type() == onnx::AttributeProto::INT;
            const Dims values = one ? Dims{found->i()} : integers(node, name);
            if (std::any_of(values.begin(), values.end(),
                            [](std::int64_t value) { return value < 1 || value > INT32_MAX; }))
                throw std::runtime_error(describe(node) + " has impossible " + name);
        }
}

} // namespace

void check(const onnx::ModelProto& model) {
    const int newest = onnx::OpSchemaRegistry::DomainToVersionRange::Instance().Map().at(onnx::ONNX_DOMAIN).second;
    const int opset = opset_of(model);
    check_steps(model.graph());
    // Either number can be the newer one; one of them is enough to rule out the library's checker.
    if (opset > newest || model.ir_version() > onnx::Version::IR_VERSION) return check_newer(model.graph(), opset);
    try {
        onnx::checker::check_model(model);
    } catch (const std::exception& error) {
        std::string text = error.what(); // a few lines, and then perhaps a listing of the node
        std::replace(text.begin(), text.end(), '\n', ' ');
        // The callers are promised one line, hence the spaces for line breaks and the cut at 300
        // characters.
        throw std::runtime_error(text.substr(0, 300));
    }
}

onnx::ModelProto read_model(const std::string& file) {
    onnx::ModelProto model;
    std::ifstream in(file, std::ios::binary);
    // An empty file parses as a message without fields; the test for a graph is what refuses it.
    if (!in || !model.ParseFromIstream(&in) || !model.has_graph()) throw std::runtime_error(file + " is no ONNX file");
    check(model);
    return model;
}

} // namespace nyxe::tools
