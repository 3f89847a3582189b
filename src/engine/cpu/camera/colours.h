// Full-range BT.601, as JPEG files have it, in 16.16 fixed point.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "base/loops.h"

namespace nyxe::engine {

constexpr std::int32_t kHalfStep = 1 << 15;

// What chroma adds to the luma of each colour. Luma is whole, so nothing is lost by rounding this alone.
struct ChromaShift {
    std::int32_t red, green, blue;
};
inline ChromaShift chroma_shift(std::int32_t u, std::int32_t v) {
    u -= 128;
    v -= 128;
    return {(91881 * v + kHalfStep) >> 16, (-22544 * u - 46793 * v + kHalfStep) >> 16, (116130 * u + kHalfStep) >> 16};
}

inline std::uint8_t clamped(std::int32_t value) { return static_cast<std::uint8_t>(std::clamp(value, 0, 255)); }

// In place or not; the colours may take the places of luma and chroma.
inline void to_rgb(const std::uint8_t* luma, const std::uint8_t* u, const std::uint8_t* v, std::uint8_t* red,
                   std::uint8_t* green, std::uint8_t* blue, std::ptrdiff_t count) {
    NYXE_INDEPENDENT_STEPS
    for (std::ptrdiff_t i = 0; i < count; ++i) {
        const std::int32_t y = luma[i];
        const ChromaShift shift = chroma_shift(u[i], v[i]);
        red[i] = clamped(y + shift.red);
        green[i] = clamped(y + shift.green);
        blue[i] = clamped(y + shift.blue);
    }
}

// Red, green and blue have the weights of 0.299, 0.587 and 0.114.
inline std::int32_t luma_sum(std::int32_t red, std::int32_t green, std::int32_t blue) {
    return 19595 * red + 38470 * green + 7471 * blue;
}
inline std::uint8_t luma(std::int32_t red, std::int32_t green, std::int32_t blue) {
    return static_cast<std::uint8_t>((luma_sum(red, green, blue) + kHalfStep) >> 16);
}
constexpr std::int32_t kMiddle = 8421376; // 128 and one half
inline std::uint8_t chroma_u(std::int32_t red, std::int32_t green, std::int32_t blue) {
    return clamped((-11056 * red - 21712 * green + 32768 * blue + kMiddle) >> 16);
}
inline std::uint8_t chroma_v(std::int32_t red, std::int32_t green, std::int32_t blue) {
    return clamped((32768 * red - 27440 * green - 5328 * blue + kMiddle) >> 16);
}

} // namespace nyxe::engine
