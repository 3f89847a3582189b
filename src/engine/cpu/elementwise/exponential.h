// exp in single precision, as a polynomial that the compiler vectorises. Relative error below 2e-7; arguments beyond
// the range of finite results are cut.
#pragma once

#include <bit>
#include <cstdint>

namespace nyxe::engine {

// At most this far from 0, in integers: with branches on floats the compiler makes no vectors.
inline float cut_exponent(float x) {
    constexpr auto kInfinity = 0x7f800000, kLargest = std::bit_cast<std::int32_t>(88.3762626647949f);
    const auto bits = std::bit_cast<std::int32_t>(x);
    const std::int32_t size = bits & 0x7fffffff;
    const std::int32_t cut = size < kLargest ? size : kLargest;
    return std::bit_cast<float>((size > kInfinity ? size : cut) | (bits ^ size)); // what is no number stays none
}

inline float exponential(float x) {
    x = cut_exponent(x);
    // x = power x ln 2 + rest, with ln 2 in two parts
    const float scaled = x * 1.44269504088896341f + 0.5f;
    auto whole = static_cast<std::int32_t>(scaled);
    whole -= static_cast<float>(whole) > scaled ? 1 : 0; // in integers, or the compiler makes no vectors
    const auto power = static_cast<float>(whole);
    x = x - power * 0.693359375f - power * -2.12194440e-4f;
    float sum = 1.9875691500e-4f * x + 1.3981999507e-3f;
    sum = sum * x + 8.3334519073e-3f;
    sum = sum * x + 4.1665795894e-2f;
    sum = sum * x + 1.6666665459e-1f;
    sum = sum * x + 0.5f;
    const auto two_to_power = std::bit_cast<float>((whole + 127) << 23);
    return (x * x * sum + x + 1.0f) * two_to_power;
}

} // namespace nyxe::engine
