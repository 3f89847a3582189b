// A tensor outside the engine: numbers with the shape and type that an ONNX file gives them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <vector>

namespace onnx {
class TensorProto;
}

namespace nyxe::tools {

// The extents of a tensor, and other whole numbers of a file. Files say anything, so all places are checked.
class Dims : public std::vector<std::int64_t> {
public:
    using std::vector<std::int64_t>::vector;

    std::int64_t& operator[](std::size_t place) { return begin()[check(place)]; }
    const std::int64_t& operator[](std::size_t place) const { return begin()[check(place)]; }

private:
    std::ptrdiff_t check(std::size_t place) const {
        if (place >= size()) throw std::runtime_error("a tensor has too few axes, or a list too few numbers");
        return static_cast<std::ptrdiff_t>(place);
    }
};

// Elements of a tensor. Refuses more than any net can hold.
std::size_t count(const Dims& dims);
std::string to_string(const Dims& dims);

// Up to here floats hold every whole number.
inline constexpr double kMostWhole = 1 << 24;

struct Array {
    Dims dims;
    int type = 1; // onnx::TensorProto::DataType
    std::vector<double> values;

    std::vector<float> floats() const; // refuses whole numbers that they would round
    Dims integers() const;             // the largest integers, which mean "to the end", stay as large as they can be
};

// They throw std::runtime_error.
Array read_array(const onnx::TensorProto& tensor);
Array read_array(const std::string& file);
onnx::TensorProto to_tensor(const std::string& name, const Array& array);
void write_array(const std::string& file, const std::string& name, const Array& array);

} // namespace nyxe::tools
