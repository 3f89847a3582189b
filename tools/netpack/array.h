// A tensor outside the engine: numbers with the shape and type that an ONNX file gives them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace onnx {
class TensorProto;
}

namespace nyxe::tools {

using Dims = std::vector<std::int64_t>;

std::size_t count(const Dims& dims);
std::string to_string(const Dims& dims);

struct Array {
    Dims dims;
    int type = 1; // onnx::TensorProto::DataType
    std::vector<double> values;

    std::vector<float> floats() const { return {values.begin(), values.end()}; }
    Dims integers() const; // the largest integers, which mean "to the end", stay as large as they can be
};

// They throw std::runtime_error.
Array read_array(const onnx::TensorProto& tensor);
Array read_array(const std::string& file);
onnx::TensorProto to_tensor(const std::string& name, const Array& array);
void write_array(const std::string& file, const std::string& name, const Array& array);

} // namespace nyxe::tools
