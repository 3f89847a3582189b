/*
 * Checks that a shift applied between `to_waves` and `from_waves` moves a patch by parts of a
 * sample. `texture` can move the pattern while sampling it or afterwards as waves, and both ways
 * should give nearly the same patch.
 */
#include "raw/waves.h"

#include <gtest/gtest.h>

#include <cmath>

namespace nyxe::raw {

namespace {

// A texture that moves to the left and up; the patch is taken apart and put together again.
Waves texture(float left, float up, float shift_left, float shift_up) {
    Waves samples, waves;
    for (int y = 0; y < kWaves; ++y)
        for (int x = 0; x < kWaves; ++x) {
            const float u = static_cast<float>(x) + left, v = static_cast<float>(y) + up;
            samples.values[y][x] = std::sin(0.9f * u + 0.4f * v) + std::cos(0.3f * u - 1.1f * v);
        }
    to_waves(samples, waves);
    shift(waves, shift_left, shift_up);
    from_waves(waves, samples);
    return samples;
}

} // namespace

TEST(Waves, ShiftByPartsOfASample) {
    const Waves moved = texture(0.4f, -0.3f, 0, 0), shifted = texture(0, 0, 0.4f, -0.3f), still = texture(0, 0, 0, 0);
    float error = 0, distance = 0;
    for (int y = 0; y < kWaves; ++y)
        for (int x = 0; x < kWaves; ++x) {
            error += std::pow(shifted.values[y][x] - moved.values[y][x], 2.0f);
            distance += std::pow(still.values[y][x] - moved.values[y][x], 2.0f);
        }
    // 0.04 of the squares allows a fifth of the root mean square distance that is there without a
    // shift.
    EXPECT_LT(error, 0.04f * distance);
}

} // namespace nyxe::raw
