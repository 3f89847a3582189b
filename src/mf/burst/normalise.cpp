/*
 * Turns raw rows into signed 14-bit samples with black at 0, in the same memory, and derives a
 * half-size luminance from them. Work is split by luminance row, so a task touches just its own
 * two frame rows, and these must both be normalised before they are measured.
 */
#include "mf/burst/normalise.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr float kWhite = 16383.0f;

// One row of the frame, whose samples alternate between two positions of the Bayer cell.
void normalise_row(std::uint16_t* row, const std::uint16_t* gains, int width, int shift, const int black[2],
                   float gain) {
    auto* out = reinterpret_cast<std::int16_t*>(row);
    const int even = black[0];
    const int odd = black[1];
    for (int x = 0; x < width; x += 2) {
        // Black is in 14-bit units, so the sample is shifted first: 164 of 10 bits becomes 2624,
        // and less a black of 1024 leaves 1600. A map value of 1024 means a gain of 1.
        const float a = static_cast<float>((static_cast<int>(row[x]) << shift) - even) * gains[x] * gain;
        const float b = static_cast<float>((static_cast<int>(row[x + 1]) << shift) - odd) * gains[x + 1] * gain;
        // Noise below black stays negative instead of being cut at 0.
        out[x] = static_cast<std::int16_t>(std::floor(std::clamp(a, -32768.0f, kWhite)));
        out[x + 1] = static_cast<std::int16_t>(std::floor(std::clamp(b, -32768.0f, kWhite)));
    }
}

// The mean of the cell's brighter diagonal half: it follows edges of either colour.
void measure_row(const std::int16_t* upper, const std::int16_t* lower, int cells, int shift, std::int16_t* luminance) {
    for (int k = 0; k < cells; ++k) {
        const int a = upper[2 * k];
        const int b = upper[2 * k + 1];
        const int c = lower[2 * k];
        const int d = lower[2 * k + 1];
        // Adds the larger sample of each column. Two samples rather than four need one shift less:
        // with a shift of 6, 8000 + 8000 gives 500.
        const int sum = (std::max(a, c) + std::max(b, d)) >> (shift - 1);
        luminance[k] = static_cast<std::int16_t>(std::clamp(sum, 0, 1023));
    }
}

} // namespace

void normalise_frame(View<std::uint16_t> frame, View<const std::uint16_t> gain_map, const Normalisation& how,
                     View<std::int16_t> luminance) {
    const int shift = 14 - how.depth;
    const float gain = how.gain / 1024.0f;
    parallel_rows(luminance.height(), 4 * luminance.width(), [&](int y) {
        std::uint16_t* rows[2] = {frame.row(2 * y), frame.row(2 * y + 1)};
        for (int i = 0; i < 2; ++i)
            normalise_row(rows[i], gain_map.row(2 * y + i), 2 * luminance.width(), shift, &how.black[2 * i], gain);
        measure_row(reinterpret_cast<const std::int16_t*>(rows[0]), reinterpret_cast<const std::int16_t*>(rows[1]),
                    luminance.width(), how.luminance_shift, luminance.row(y));
    });
}

} // namespace nyxe
