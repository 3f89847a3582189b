/*
 * Checks how measure_sharpness, compare_sharpness and favour_sharp_frames together change block
 * weights, and pins values of BuildToneLut and dead_zone. A reference map is measured once; each
 * further tile is measured, its map turned in place into ratios to the reference, and these are
 * applied to weights that start at 1.
 */
#include "vanto/prepared_tiles.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

namespace nyxe::vanto {

namespace {

// Bars that stand out from a gray wall by so much, and only in the upper half.
std::unique_ptr<FrameTile> bars(int height) {
    auto tile = std::make_unique<FrameTile>();
    for (int y = 0; y < kTileSamples; ++y)
        for (int x = 0; x < kTileSamples; ++x)
            tile->samples[y][x] =
                static_cast<std::int16_t>(kSampleUnit * (4000 + (y < kTileSamples / 2 && x / 8 % 2 == 0 ? height : 0)));
    return tile;
}

} // namespace

TEST(TileSharpness, FavoursSharpFramesWhereThereIsSomethingToSee) {
    const RawLayout layout{0, {1024, 1024, 1024, 1024}, 1};
    const raw::ToneGuide tone = display_tone(layout);
    SharpnessMap reference;
    measure_sharpness(*bars(2000), layout, tone, reference);
    const struct {
        int height;
        float weight;
    } cases[] = {{2000, 1}, {200, 0.8f}, {8000, 1.2f}};
    for (const auto& c : cases) {
        SharpnessMap ratios;
        measure_sharpness(*bars(c.height), layout, tone, ratios);
        compare_sharpness(reference, ratios);
        BlockPlane weights;
        for (BlockRow& row : weights) row.fill(1);
        favour_sharp_frames(ratios, weights);
        // Block row 8 lies in the striped upper half, row 30 in the flat lower one, where the
        // weight must stay exactly 1. Bars a tenth as high as the reference lower the weight to
        // 0.8, bars four times as high raise it to 1.2.
        EXPECT_NEAR(weights[8][16], c.weight, 0.01f) << c.height;
        EXPECT_EQ(weights[30][16], 1) << c.height;
    }
}

TEST(TileSharpness, ShowsLightFromBlackToWhite) {
    const auto lut = BuildToneLut(64);
    EXPECT_EQ(lut[64], 0);
    EXPECT_EQ(lut[65], 1); // 0.073425 at the first of 63 steps
    EXPECT_EQ(lut[500], 207);
    EXPECT_EQ(lut[1023], 253);
    EXPECT_TRUE(std::is_sorted(lut.begin(), lut.end()));
}

TEST(TileSharpness, NoisierCapturesExcuseMore) {
    const struct {
        float gain;
        int zone;
    } cases[] = {{9.9f, 10}, {74, 18}, {255.5f, 40}, {300, 50}, {1e20f, 50}};
    // 1e20 fits no int, so the limit of 50 has to apply before the value is made whole.
    for (const auto& c : cases) EXPECT_EQ(dead_zone(c.gain), c.zone) << c.gain;
}

} // namespace nyxe::vanto
