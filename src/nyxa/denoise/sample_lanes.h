// Eight samples as floats and back, and what is known of areas at each of eight places.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <vector>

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

// Makes other samples of a row, eight at a time: `change(i, samples)`. The first eight begin `margin` samples before
// it. `line` is memory to work in.
template <class Change>
void change_row(std::uint16_t* row, int width, int margin, std::vector<std::uint16_t>& line, Change&& change) {
    const int count = (margin + width + 7) / 8;
    const auto bytes = sizeof(std::uint16_t) * static_cast<std::size_t>(width);
    line.resize(static_cast<std::size_t>(8 * count));
    std::memcpy(line.data() + margin, row, bytes);
    for (int i = 0; i < count; ++i) {
        std::uint16_t* const eight = line.data() + 8 * i;
        vst1q_u16(eight, to_samples(change(i, to_lanes(vld1q_u16(eight)))));
    }
    std::memcpy(row, line.data() + margin, bytes);
}

// From the centre of an area, eight places wide, to that of the next.
inline Lanes8 between_areas(float area, float next) {
    constexpr Lanes8 kShares = {0.0625f, 0.1875f, 0.3125f, 0.4375f, 0.5625f, 0.6875f, 0.8125f, 0.9375f};
    return area + kShares * (next - area);
}

} // namespace nyxe
