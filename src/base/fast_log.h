// Logarithm and power of two, exact to about a thousandth of a stop, in a form that compilers turn into vector code.
#pragma once

#include <bit>
#include <cstdint>

namespace nyxe {

// For values above 0.
inline float fast_log2(float value) {
    const auto bits = std::bit_cast<std::uint32_t>(value);
    const float mantissa = std::bit_cast<float>((bits & 0x007FFFFF) | 0x3F000000);
    return static_cast<float>(static_cast<std::int32_t>(bits)) * 1.1920929e-7f - 124.22552f - 1.4980303f * mantissa -
           1.72588f / (0.35208872f + mantissa);
}

// For values in -126..127.
inline float fast_exp2(float value) {
    const auto whole = static_cast<std::int32_t>(value + 256.5f) - 256;
    const float part = value - static_cast<float>(whole);
    const float power = 1 + part * (0.6931472f + part * (0.2402265f + part * (0.05550411f + part * 0.009618129f)));
    return std::bit_cast<float>(std::bit_cast<std::int32_t>(power) + whole * (1 << 23));
}

} // namespace nyxe
