// Ways to see a value so that an axis of its ONNX shape lies where a layer wants it.
#pragma once

#include <numeric>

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

} // namespace nyxe::tools
