// Bilinear interpolation on a grid of rows and columns, for feature maps and camera pictures alike. Where an output
// sample lies between its neighbours is found once for each column and row.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace nyxe::engine {

// The samples before and after a position, and the share of the second. A model image may carry a table of these.
template <class Weight> struct KelN_ResizeCoef {
    std::int32_t left, right;
    Weight weight;
};

// Shares of bytes have this many fractional bits, those of floats are 1 / 1.
struct ResizeAxis {
    std::int32_t length; // of the source
    float scale;         // source over output
    bool half_pixels;    // centres of samples lie on centres, not corners on corners

    template <class Weight> KelN_ResizeCoef<Weight> at(std::int32_t index, float one) const {
        const auto place = static_cast<float>(index);
        const float position = half_pixels ? (place + 0.5f) * scale - 0.5f : place * scale;
        const auto before = static_cast<std::int32_t>(position) - (position < 0 ? 1 : 0);
        const float share = position - static_cast<float>(before);
        return {std::clamp(before, 0, length - 1), std::clamp(before + 1, 0, length - 1),
                static_cast<Weight>(share * one)};
    }
};

inline float blend(float a, float b, float weight, int) { return a + weight * (b - a); }
inline std::int32_t blend(std::int32_t a, std::int32_t b, std::int32_t weight, int bits) {
    return a + (((b - a) * weight) >> bits);
}

// Fills a plane of `rows` x `columns`. `row_at` and `column_at` give the coefficients of an output row or column,
// `source(y)` a row of the source that can be indexed, `target(y)` where output row y starts. Value and weight are
// float, or std::int32_t with `bits` fractional bits.
template <class Value, class Coefficients, class Source, class Target>
void interpolate_plane(std::int32_t rows, std::int32_t columns, const Coefficients& row_at,
                       const Coefficients& column_at, int bits, const Source& source, const Target& target) {
    constexpr std::int32_t kColumns = 1024;
    KelN_ResizeCoef<Value> places[kColumns];
    Value blended[2][kColumns]; // source rows, interpolated along their columns
    for (std::int32_t first = 0; first < columns; first += kColumns) {
        const std::int32_t count = std::min(kColumns, columns - first);
        for (std::int32_t x = 0; x < count; ++x) places[x] = column_at(first + x);
        std::int32_t held[2] = {-1, -1};
        // Source row y, without giving up the row `other`.
        const auto row = [&](std::int32_t y, std::int32_t other) -> const Value* {
            if (held[0] == y) return blended[0];
            if (held[1] == y) return blended[1];
            const int slot = held[0] == other ? 1 : 0;
            const auto samples = source(y);
            for (std::int32_t x = 0; x < count; ++x)
                blended[slot][x] = blend(static_cast<Value>(samples[places[x].left]),
                                         static_cast<Value>(samples[places[x].right]), places[x].weight, bits);
            held[slot] = y;
            return blended[slot];
        };
        for (std::int32_t y = 0; y < rows; ++y) {
            const KelN_ResizeCoef<Value> place = row_at(y);
            const Value* above = row(place.left, place.right);
            const Value* below = row(place.right, place.left);
            auto* out = target(y) + first;
            for (std::int32_t x = 0; x < count; ++x)
                out[x] =
                    static_cast<std::remove_reference_t<decltype(*out)>>(blend(above[x], below[x], place.weight, bits));
        }
    }
}

} // namespace nyxe::engine
