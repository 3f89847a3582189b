#include "vanto/tile_sharpness.h"

#include <gtest/gtest.h>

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
    const RawLayout layout{0, {}, 1};
    const cv::Mat reference = sharpness_of(*bars(2000), layout);
    const struct {
        int height;
        float weight;
    } cases[] = {{2000, 1}, {200, 0.8f}, {8000, 1.2f}};
    for (const auto& c : cases) {
        BlockPlane weights;
        for (BlockRow& row : weights) row.fill(1);
        favour_sharp_frames(sharpness_of(*bars(c.height), layout), reference, weights);
        EXPECT_NEAR(weights[8][16], c.weight, 0.01f) << c.height;
        EXPECT_EQ(weights[30][16], 1) << c.height;
    }
}

} // namespace nyxe::vanto
