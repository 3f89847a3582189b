// exp in single precision, as a polynomial that the compiler vectorises. Relative error below 2e-7; arguments beyond
// the range of finite results are cut.
#pragma once

#include <bit>
#include <cstdint>

namespace nyxe {

inline float exponential(float x) {
    constexpr float kLargest = 88.3762626647949f;
    x = x > kLargest ? kLargest : x;
    x = x < -kLargest ? -kLargest : x;
    // x = power x ln 2 + rest, with ln 2 in two parts
    const float scaled = x * 1.44269504088896341f + 0.5f;
    auto power = static_cast<float>(static_cast<std::int32_t>(scaled));
    power = power > scaled ? power - 1.0f : power;
    x = x - power * 0.693359375f - power * -2.12194440e-4f;
    float sum = 1.9875691500e-4f * x + 1.3981999507e-3f;
    sum = sum * x + 8.3334519073e-3f;
    sum = sum * x + 4.1665795894e-2f;
    sum = sum * x + 1.6666665459e-1f;
    sum = sum * x + 0.5f;
    const auto two_to_power = std::bit_cast<float>((static_cast<std::int32_t>(power) + 127) << 23);
    return (x * x * sum + x + 1.0f) * two_to_power;
}

} // namespace nyxe
