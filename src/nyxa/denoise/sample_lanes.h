// Eight samples as floats and back, and what is known of areas at each of eight places.
#pragma once

#include <cstdint>
#include <cstring>

#include "base/lanes.h"
#include "base/neon.h"

namespace nyxe {

constexpr float kBlack = 16; // of 14 bits, added to all light: what is darker has no colour to speak of

using Whole8 = std::int32_t __attribute__((vector_size(32)));
using Samples8 = std::uint16_t __attribute__((vector_size(16)));

inline Lanes8 to_lanes(const uint16x8_t& samples) {
    Samples8 from;
    std::memcpy(&from, &samples, sizeof from);
    return __builtin_convertvector(__builtin_convertvector(from, Whole8), Lanes8);
}

inline uint16x8_t to_samples(Lanes8 lanes) {
    const Samples8 whole = __builtin_convertvector(__builtin_convertvector(lanes + 0.5f, Whole8), Samples8);
    uint16x8_t samples;
    std::memcpy(&samples, &whole, sizeof samples);
    return samples;
}

inline Lanes8 size_of(Lanes8 lanes) { return lanes > 0 ? lanes : -lanes; }

// From the centre of an area, eight places wide, to that of the next.
inline Lanes8 between_areas(float area, float next) {
    constexpr Lanes8 kShares = {0.0625f, 0.1875f, 0.3125f, 0.4375f, 0.5625f, 0.6875f, 0.8125f, 0.9375f};
    return area + kShares * (next - area);
}

} // namespace nyxe
