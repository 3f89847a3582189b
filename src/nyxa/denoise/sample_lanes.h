// Eight samples as floats, and back.
#pragma once

#include <cstdint>
#include <cstring>

#include "base/lanes.h"
#include "base/neon.h"

namespace nyxe {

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

} // namespace nyxe
