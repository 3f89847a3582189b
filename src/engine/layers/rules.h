// What the shape rules of many layers share. They compute with signed 32-bit extents; the few that could overflow do so
// in 64 bits.
#pragma once

#include <algorithm>
#include <cstdint>

#include "engine/core/operators.h"

namespace nyxe::engine {

inline bool has(const LayerCall& call, std::uint32_t inputs, std::uint32_t outputs) {
    return call.inputs() == inputs && call.outputs() == outputs;
}

inline std::int32_t extent(const KelN_Tensor& tensor, std::uint32_t axis) {
    return static_cast<std::int32_t>(tensor.shape[axis]);
}

// The first `axes` extents; those that follow stay as they are.
inline void copy_shape(const KelN_Tensor& from, KelN_Tensor& to, int axes) { std::copy_n(from.shape, axes, to.shape); }

inline void set_shape(KelN_Tensor& tensor, std::int64_t n, std::int64_t c, std::int64_t h, std::int64_t w) {
    tensor.shape[kN] = static_cast<std::uint32_t>(n);
    tensor.shape[kC] = static_cast<std::uint32_t>(c);
    tensor.shape[kH] = static_cast<std::uint32_t>(h);
    tensor.shape[kW] = static_cast<std::uint32_t>(w);
}

// Parameters name the axes of five-dimensional data in the order N, C, D, H, W.
inline constexpr std::uint32_t KelN_AxisMap5D[] = {kN, kC, kD, kH, kW};

// The output has the shape of the first of `inputs` inputs, in its first `axes` extents.
template <int axes, std::uint32_t inputs = 1> std::uint32_t same_shape(const LayerCall& call) {
    if (!has(call, inputs, 1)) return kNetInvalid;
    copy_shape(call.input(), call.output(), axes);
    return kNetOk;
}

} // namespace nyxe::engine
