// Nodes whose inputs are all known: above all the arithmetic on shapes that training tools write out.
#include <functional>
#include <map>
#include <stdexcept>

#include "netpack/graph.h"

namespace nyxe::tools {
namespace {

using Inputs = std::vector<const Array*>;

Array constant(const onnx::NodeProto& node) {
    if (const auto* value = attribute(node, "value")) return read_array(value->t());
    if (const auto* value = attribute(node, "value_int"))
        return {{}, onnx::TensorProto::INT64, {static_cast<double>(value->i())}};
    if (const auto* value = attribute(node, "value_float")) return {{}, onnx::TensorProto::FLOAT, {value->f()}};
    const Dims list = integers(node, "value_ints");
    return {{static_cast<std::int64_t>(list.size())}, onnx::TensorProto::INT64, {list.begin(), list.end()}};
}

// What an array has for element `i` of a shape, when it repeats along its axes of one element.
double repeated(const Array& array, const Dims& shape, std::size_t i) {
    std::size_t place = 0, step = 1;
    for (std::size_t axis = 1; axis <= array.dims.size(); ++axis) {
        const auto extent = static_cast<std::size_t>(array.dims[array.dims.size() - axis]);
        const auto all = static_cast<std::size_t>(shape[shape.size() - axis]);
        place += extent > 1 ? i % all * step : 0;
        step *= extent;
        i /= all;
    }
    return array.values[place];
}

bool combine(const Inputs& in, Array& out, const std::function<double(double, double)>& operation) {
    const Array& a = *in[0];
    const Array& b = *in[1];
    Dims shape = a.dims.size() >= b.dims.size() ? a.dims : b.dims;
    for (const Array* array : in)
        for (std::size_t axis = 1; axis <= array->dims.size(); ++axis) {
            const std::int64_t extent = array->dims[array->dims.size() - axis];
            std::int64_t& all = shape[shape.size() - axis];
            if (all == 1) all = extent;
            if (extent != all && extent != 1) return false;
        }
    out = {shape, a.type, std::vector<double>(count(shape))};
    for (std::size_t i = 0; i < out.values.size(); ++i)
        out.values[i] = operation(repeated(a, shape, i), repeated(b, shape, i));
    return true;
}

// Lists of numbers, which is what shapes are.
bool gather(const onnx::NodeProto& node, const Inputs& in, Array& out) {
    if (in[0]->dims.size() != 1 || integer(node, "axis", 0) != 0) return false;
    const auto size = static_cast<double>(in[0]->values.size());
    out = {in[1]->dims, in[0]->type, {}};
    for (const double index : in[1]->values)
        out.values.push_back(in[0]->values.at(static_cast<std::size_t>(index < 0 ? index + size : index)));
    return true;
}

bool concatenate(const Inputs& in, Array& out) {
    out = {{0}, in[0]->type, {}};
    for (const Array* part : in) {
        if (part->dims.size() != 1) return false;
        out.values.insert(out.values.end(), part->values.begin(), part->values.end());
    }
    out.dims[0] = static_cast<std::int64_t>(out.values.size());
    return true;
}

} // namespace

bool compute(const onnx::NodeProto& node, const Inputs& in, Array& out) {
    const std::string& type = node.op_type();
    if (type == "Constant") return out = constant(node), true;
    if (in.empty()) return false;
    if (type == "Identity") return out = *in[0], true;
    if (type == "Cast") {
        out = *in[0];
        out.type = static_cast<int>(integer(node, "to", out.type));
        if (out.type == onnx::TensorProto::INT64 || out.type == onnx::TensorProto::INT32)
            for (double& value : out.values) value = static_cast<double>(static_cast<std::int64_t>(value));
        return true;
    }
    if (type == "Unsqueeze" && in[0]->dims.empty()) return out = {{1}, in[0]->type, in[0]->values}, true;
    if (type == "Squeeze" && in[0]->values.size() == 1) return out = {{}, in[0]->type, in[0]->values}, true;
    if (type == "Gather") return gather(node, in, out);
    if (type == "Concat") return concatenate(in, out);
    if (type == "Add") return combine(in, out, std::plus<>());
    if (type == "Sub") return combine(in, out, std::minus<>());
    if (type == "Mul") return combine(in, out, std::multiplies<>());
    const bool integers = in[0]->type == onnx::TensorProto::INT64 || in[0]->type == onnx::TensorProto::INT32;
    if (type == "Div")
        return combine(in, out, [&](double a, double b) {
            if (integers && b == 0) throw std::runtime_error("a shape is divided by 0");
            return integers ? static_cast<double>(static_cast<std::int64_t>(a / b)) : a / b;
        });
    return false;
}

} // namespace nyxe::tools
