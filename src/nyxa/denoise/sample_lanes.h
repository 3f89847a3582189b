// Eight samples as floats and back, what changes them, and what is known of areas at each of eight places.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <vector>

#include "base/lanes.h"
#include "base/neon.h"
#include "base/parallel.h"
#include "base/records.h"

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

// Multiplies the light of a frame, eight samples of a row at a time, by `gains_of(y)(i)`. The first eight begin
// `margin` samples before the row.
template <class RowGains> void multiply_light(const _tag_RAWImage& frame, int margin, RowGains&& gains_of) {
    const int count = (margin + frame.width + 7) / 8;
    const auto bytes = sizeof(std::uint16_t) * static_cast<std::size_t>(frame.width);
    const auto white = static_cast<float>((1 << frame.depth) - 1);
    parallel_ranges(frame.height, 32, [&](int begin, int end) {
        std::vector<std::uint16_t> line(static_cast<std::size_t>(8 * count));
        for (int y = begin; y < end; ++y) {
            std::uint16_t* const row = frame.view().row(y);
            std::memcpy(line.data() + margin, row, bytes);
            const auto gains = gains_of(y);
            for (int i = 0; i < count; ++i) {
                std::uint16_t* const eight = line.data() + 8 * i;
                const Lanes8 light = (to_lanes(vld1q_u16(eight)) + kBlack) * gains(i);
                vst1q_u16(eight, to_samples(limited(light - kBlack, 0, white)));
            }
            std::memcpy(row, line.data() + margin, bytes);
        }
    });
}

// From the centre of an area, eight places wide, to that of the next.
inline Lanes8 between_areas(float area, float next) {
    constexpr Lanes8 kShares = {0.0625f, 0.1875f, 0.3125f, 0.4375f, 0.5625f, 0.6875f, 0.8125f, 0.9375f};
    return area + kShares * (next - area);
}

} // namespace nyxe
