/*
 * Carries tensors between ONNX messages or files and arrays of doubles. Reading checks the shape
 * with count(), makes room for that many values and fills them from whichever storage the message
 * uses, raw bytes or a typed list. Writing goes the other way and stores raw bytes in the array's
 * type. Doubles hold each supported element type exactly, except for 64-bit integers beyond 2^53,
 * and the conversions at the ends of that range allow for it.
 */
#include "netpack/array.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <fstream>
#include <stdexcept>

#include "engine/core/tensor.h"
#include "netpack/onnx.h"

namespace nyxe::tools {
namespace {

using onnx::TensorProto;

// `values` already has the size that the shape asks for, so a shape of 2 x 3 floats must come with
// exactly 24 bytes. The copy through memcpy is needed because the bytes of a string need not be
// aligned for T.
template <class T> void read_raw(const std::string& raw, std::vector<double>& values) {
    if (raw.size() != values.size() * sizeof(T))
        throw std::runtime_error("a tensor's data have another size than its shape");
    for (std::size_t i = 0; i < values.size(); ++i) {
        T value;
        std::memcpy(&value, raw.data() + i * sizeof(T), sizeof(T));
        values[i] = static_cast<double>(value);
    }
}

template <class List> void read_list(const List& list, std::vector<double>& values) {
    if (static_cast<std::size_t>(list.size()) != values.size())
        throw std::runtime_error("a tensor's data have another size than its shape");
    for (int i = 0; i < list.size(); ++i) values[static_cast<std::size_t>(i)] = static_cast<double>(list[i]);
}

// Narrows with a plain cast, so the values must already lie in the range of T.
template <class T> void write_raw(const std::vector<double>& values, std::string& raw) {
    raw.resize(values.size() * sizeof(T));
    for (std::size_t i = 0; i < values.size(); ++i) {
        const T value = static_cast<T>(values[i]);
        std::memcpy(raw.data() + i * sizeof(T), &value, sizeof(T));
    }
}

} // namespace

std::size_t count(const Dims& dims) {
    constexpr std::int64_t kMost = INT32_MAX / sizeof(float);
    // A zero settles the result before the loop, which would otherwise divide by a product of 0.
    if (std::find(dims.begin(), dims.end(), 0) != dims.end()) return 0;
    std::int64_t all = 1;
    for (const std::int64_t extent : dims) {
        // Dividing the limit keeps the product from overflowing. The limit is 536870911 elements:
        // after 65536, an extent of 8191 still passes and 8192 is refused.
        if (extent < 0 || extent > kMost / all)
            throw std::runtime_error("no net holds a tensor of " + to_string(dims) + " elements");
        all *= extent;
    }
    return static_cast<std::size_t>(all);
}

// Extents 1, 4 and 8 give "1 x 4 x 8".
std::string to_string(const Dims& dims) {
    std::string text;
    for (const std::int64_t extent : dims) text += (text.empty() ? "" : " x ") + std::to_string(extent);
    return text.empty() ? "scalar" : text;
}

std::vector<float> Array::floats() const {
    const bool whole = type == TensorProto::INT64 || type == TensorProto::INT32;
    for (const double value : values)
        if (whole && static_cast<double>(static_cast<float>(value)) != value) {
            const std::string number = std::to_string(value); // with a fraction of zeros
            throw std::runtime_error("nets compute in floats, which cannot hold the whole number " +
                                     number.substr(0, number.find('.')));
        }
    return {values.begin(), values.end()};
}

// Fractions are cut off. INT64_MAX becomes 2^63 as a double, which no longer fits and whose cast
// would be undefined, so both ends are mapped by hand.
Dims Array::integers() const {
    constexpr double kLimit = 0x1p63;
    Dims result;
    for (const double value : values)
        result.push_back(value >= kLimit ? INT64_MAX : value <= -kLimit ? INT64_MIN : static_cast<std::int64_t>(value));
    return result;
}

Array read_array(const TensorProto& tensor) {
    if (tensor.data_location() == TensorProto::EXTERNAL)
        throw std::runtime_error("the data of '" + tensor.name() + "' are in a file of their own");
    Array array{{tensor.dims().begin(), tensor.dims().end()}, tensor.data_type(), {}};
    // count() refuses oversized shapes before any memory is requested for them.
    array.values.resize(count(array.dims));
    const bool raw = tensor.has_raw_data();
    const std::string& bytes = tensor.raw_data();
    switch (tensor.data_type()) {
    case TensorProto::FLOAT:
        raw ? read_raw<float>(bytes, array.values) : read_list(tensor.float_data(), array.values);
        break;
    case TensorProto::DOUBLE:
        raw ? read_raw<double>(bytes, array.values) : read_list(tensor.double_data(), array.values);
        break;
    case TensorProto::INT64:
        raw ? read_raw<std::int64_t>(bytes, array.values) : read_list(tensor.int64_data(), array.values);
        break;
    case TensorProto::INT32:
        raw ? read_raw<std::int32_t>(bytes, array.values) : read_list(tensor.int32_data(), array.values);
        break;
    // Outside raw data, ONNX keeps the narrow types in the list of 32-bit integers; raw data have
    // the type's own width.
    case TensorProto::UINT8:
    case TensorProto::BOOL:
        raw ? read_raw<std::uint8_t>(bytes, array.values) : read_list(tensor.int32_data(), array.values);
        break;
    case TensorProto::INT8:
        raw ? read_raw<std::int8_t>(bytes, array.values) : read_list(tensor.int32_data(), array.values);
        break;
    case TensorProto::UINT16:
        raw ? read_raw<std::uint16_t>(bytes, array.values) : read_list(tensor.int32_data(), array.values);
        break;
    case TensorProto::FLOAT16:
        if (raw) {
            read_raw<engine::Half>(bytes, array.values);
            break;
        }
        // The list holds the bits of each half float as a whole number: 15360, or 0x3C00, stands
        // for 1.0. So the numbers are read first and reinterpreted afterwards.
        read_list(tensor.int32_data(), array.values);
        for (double& value : array.values) value = std::bit_cast<engine::Half>(static_cast<std::uint16_t>(value));
        break;
    default: throw std::runtime_error("'" + tensor.name() + "' has a type of element that is not supported");
    }
    return array;
}

Array read_array(const std::string& file) {
    TensorProto tensor;
    std::ifstream in(file, std::ios::binary);
    if (!in || !tensor.ParseFromIstream(&in)) throw std::runtime_error(file + " is no tensor");
    return read_array(tensor);
}

TensorProto to_tensor(const std::string& name, const Array& array) {
    TensorProto tensor;
    tensor.set_name(name);
    tensor.set_data_type(array.type);
    for (const std::int64_t extent : array.dims) tensor.add_dims(extent);
    std::string& raw = *tensor.mutable_raw_data();
    switch (array.type) {
    case TensorProto::FLOAT: write_raw<float>(array.values, raw); break;
    case TensorProto::DOUBLE: write_raw<double>(array.values, raw); break;
    case TensorProto::FLOAT16: write_raw<engine::Half>(array.values, raw); break;
    case TensorProto::INT64: { // the largest ones do not fit after rounding
        const Dims values = array.integers();
        raw.assign(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(std::int64_t));
        break;
    }
    case TensorProto::INT32: write_raw<std::int32_t>(array.values, raw); break;
    case TensorProto::UINT8:
    case TensorProto::BOOL: write_raw<std::uint8_t>(array.values, raw); break;
    case TensorProto::INT8: write_raw<std::int8_t>(array.values, raw); break;
    case TensorProto::UINT16: write_raw<std::uint16_t>(array.values, raw); break;
    default: throw std::runtime_error("'" + name + "' has a type of element that is not supported");
    }
    return tensor;
}

void write_array(const std::string& file, const std::string& name, const Array& array) {
    const TensorProto tensor = to_tensor(name, array);
    std::ofstream out(file, std::ios::binary);
    // The flush brings out errors, such as a full disk, that would otherwise stay hidden in the
    // stream's buffer.
    if (!tensor.SerializeToOstream(&out) || !out.flush()) throw std::runtime_error("cannot write " + file);
}

} // namespace nyxe::tools
