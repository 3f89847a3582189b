// Ways to see a value so that an axis of its ONNX shape lies where a layer wants it.
#pragma once

#include <numeric>

#include "engine/layers/elementwise.h"
#include "netpack/packer.h"

namespace nyxe::tools {

inline std::uint32_t number(std::int64_t value) { return static_cast<std::uint32_t>(value); }

// Negative axes count from the end.
inline std::size_t axis_of(const Node& node, std::int64_t axis, std::size_t rank) {
    const auto size = static_cast<std::int64_t>(rank);
    if (axis < -size || axis >= size) node.refuse("it names an axis that its input does not have");
    return static_cast<std::size_t>(axis < 0 ? axis + size : axis);
}

// A picture whose columns become rows.
Value turn(Node& node, Value picture);

// Neighbouring axes [first, last) as one, with everything before and after them.
struct AxisView {
    std::uint32_t outer, size, inner;

    AxisView(const Dims& dims, std::size_t first, std::size_t last)
        : outer(product(dims, 0, first)), size(product(dims, first, last)), inner(product(dims, last, dims.size())) {}

    engine::Shape on_channels() const { return {outer, size, inner, 1, 1}; }

private:
    static std::uint32_t product(const Dims& dims, std::size_t first, std::size_t last) {
        std::int64_t all = 1;
        for (std::size_t i = first; i < last; ++i) all *= dims[i];
        return number(all);
    }
};

// The engine's axis of a value of up to four dimensions; the batch stays out of reach of most layers.
inline std::uint32_t field_of(std::size_t axis, std::size_t rank) {
    return static_cast<std::uint32_t>(axis + std::max<std::size_t>(rank, 4) - rank);
}
inline bool has_field(std::size_t axis, std::size_t rank) { return rank <= 4 && field_of(axis, rank) != engine::kN; }

// Most layers take four dimensions only: the depth of five goes into the height.
inline Value four_dimensions(Node& node, Value value) {
    const engine::KelN_Tensor& t = node.tensor(value);
    if (t.layout != engine::kPlanar5D) return value;
    return node.as(value, {t.shape[engine::kN], t.shape[engine::kC], t.shape[engine::kD] * t.shape[engine::kH],
                           t.shape[engine::kW], 1});
}

// value x factor + addend. The operands have one element, one for each place on neighbouring axes, or one for each of
// the value's; null: none.
Value scale(Node& node, Value value, const Dims& dims, const Array* factor, const Array* addend);
inline Array single(double value) { return {{}, 1, {value}}; }

// Sums, products or maxima of values, which repeat along axes of one element.
struct Operand {
    Value value;
    Dims dims;
};
Value combine(Node& node, engine::KelN_EltwiseLayer::Method method, const std::vector<Operand>& operands);

// Values of one shape but for an axis, one behind the other.
Value join(Node& node, const std::vector<Operand>& pieces, std::size_t axis);

// The pieces between these points of an axis.
std::vector<Value> cut_at(Node& node, Value value, const Dims& dims, std::size_t axis, const Dims& points);

// The elements [first, last) of an axis, whose size becomes theirs.
Value cut(Node& node, Value value, Dims& dims, std::size_t axis, std::int64_t first, std::int64_t last);

// Within bounds.
inline constexpr float kNoBound = 3.4028235e38f;
Value clamp(Node& node, Value value, float low, float high);

// A convolution that looks at single pixels.
struct Pixels {
    std::uint32_t outputs, groups = 1;
    std::vector<float> factors, addends; // [output][input of the group], [output]
    std::uint32_t stride_h = 1, stride_w = 1;
    std::int32_t top = 0, left = 0, bottom = 0, right = 0; // zeros around the picture
};
Value convolve(Node& node, Value value, const Pixels& pixels);

// Products of a value's rows with others, [column][length], and an addend for each column.
Value multiply_rows(Node& node, Value value, const std::vector<float>& columns, const std::vector<float>& addends);

// 1/x, also of negative ones.
Value reciprocal(Node& node, Value value);
Value square_root(Node& node, const Operand& x);

} // namespace nyxe::tools
