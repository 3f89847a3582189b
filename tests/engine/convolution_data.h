// Numbers for convolutions, and how their 8-bit layers round.
#pragma once

#include <algorithm>
#include <cmath>

#include "engine/one_layer.h"

namespace nyxe::engine::testing {

inline float wave(std::size_t i) { return std::sin(static_cast<float>(i) * 0.7f); }
inline std::uint8_t hash(std::size_t i) { return static_cast<std::uint8_t>(i * 2654435761u >> 13); }

inline constexpr int kInputZero = 37, kWeightZero = 120, kOutputZero = 90;

inline TensorForm with_zero(std::int32_t zero, std::uint32_t type = kU8) {
    TensorForm form;
    form.type = type;
    form.zero_point = zero;
    return form;
}

inline int scaled(std::int64_t sum, int multiplier, int shift) {
    return static_cast<int>(
        std::clamp<std::int64_t>(((sum * multiplier + (1ll << (shift - 1))) >> shift) + kOutputZero, 0, 255));
}

} // namespace nyxe::engine::testing
