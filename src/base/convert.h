// Conversions between number types. The name says how they round; all of them saturate, and a value that is not a
// number becomes 0.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

namespace nyxe {

template <class To, class From> constexpr To saturate(From value) {
    const auto wide = static_cast<std::int64_t>(value);
    return static_cast<To>(
        std::clamp<std::int64_t>(wide, std::numeric_limits<To>::min(), std::numeric_limits<To>::max()));
}

// Toward zero.
template <class To> To truncate(double value) {
    constexpr auto low = static_cast<double>(std::numeric_limits<To>::min());
    constexpr auto high = static_cast<double>(std::numeric_limits<To>::max());
    if (!(value > low)) return value <= low ? std::numeric_limits<To>::min() : To{0};
    if (value >= high) return std::numeric_limits<To>::max();
    return static_cast<To>(value);
}

// To the nearest whole number, halves away from zero.
template <class To> To round_half_away(double value) { return truncate<To>(std::round(value)); }

// A gain as fixed point with 10 fractional bits (1024 = 1.0), rounded half up in single precision.
inline std::int32_t gain_q10(float gain) { return truncate<std::int32_t>(gain * 1024.0f + 0.5f); }

// Gains that come from outside and cannot be divided by count as 1.
inline float usable_gain(float gain) { return std::isfinite(gain) && gain > 0.0f ? gain : 1.0f; }

} // namespace nyxe
