/*
 * Makes patches of random texture in which the second frame may be blurred sideways, feeds them
 * with their noise variance to a BlurMeter, and checks how much of the waves it finds kept. Frame
 * 0 is sharp in all patches, so a loss can come from frame 1 alone. The last test builds a
 * BurstBlur from such a meter and passes it to merge_patch.
 */
#include "raw/blur_meter.h"

#include <gtest/gtest.h>

#include <random>

#include "raw/patch_merge.h"

namespace nyxe::raw {

namespace {

constexpr int kReach = 4; // cells to each side that the hand blurs across
constexpr float kTexture = 8;
constexpr float kNoise = 4;

// Patches of a random texture with noise, sharp and blurred across.
std::vector<PatchStack> patches_of(bool blurred) {
    std::mt19937 random(1);
    std::normal_distribution<float> normal;
    constexpr int kSide = 2 * kWaves, kRoom = 2 * kReach;
    std::vector<PatchStack> patches(400, PatchStack(2));
    for (PatchStack& patch : patches) {
        // One more row and column than the patch, because light() reads a cell further, and 8
        // cells on each side for the blur; at() takes x from -8.
        std::vector<float> scene((kSide + 1) * (kSide + 2 * kRoom + 1));
        const auto at = [&](int x, int y) -> float& {
            return scene[static_cast<std::size_t>(y * (kSide + 2 * kRoom + 1) + x + kRoom)];
        };
        for (float& sample : scene) sample = kTexture * normal(random);
        // Cells see no finer structure than they are large.
        const auto light = [&](int x, int y) {
            // Half the sum of four independent values keeps the spread of a single one, so the
            // texture stays at 8; a mean would halve it.
            return (at(x, y) + at(x + 1, y) + at(x, y + 1) + at(x + 1, y + 1)) / 2;
        };
        for (std::size_t colour = 0; colour < 4; ++colour)
            for (std::size_t frame = 0; frame < 2; ++frame)
                patch.load(frame, colour, [&](int column, int row) {
                    const int x = 2 * column + static_cast<int>(colour % 2), y = 2 * row + static_cast<int>(colour / 2);
                    const int reach = blurred && frame == 1 ? kReach : 0;
                    float sum = 0;
                    for (int i = -reach; i <= reach; ++i) sum += light(std::min(x + i, kSide + kRoom - 1), y);
                    // Noise is added after the blur, which would otherwise average it over nine
                    // cells and leave less than the variance of 16 that measured() passes on.
                    return 500 + sum / static_cast<float>(2 * reach + 1) + kNoise * normal(random);
                });
    }
    return patches;
}

BlurMeter measured(const std::vector<PatchStack>& patches) {
    constexpr float kVariance = kNoise * kNoise;
    BlurMeter meter(2);
    for (const PatchStack& patch : patches) meter.add(patch, {kVariance, kVariance, kVariance, kVariance});
    return meter;
}

} // namespace

TEST(BlurMeter, FindsWavesLostAlongTheWayOfTheHand) {
    constexpr std::size_t kMiddle = kWaves / 2; // the column of waves that run straight down
    const BlurMeter meter = measured(patches_of(true));
    EXPECT_LT(meter.kept(), 0.7);
    const WaveTable shown = meter.shown(1);
    // Row 0 beside the middle holds waves that change across, and a mean over nine cells wipes
    // most of them out. Those of the middle column change downwards and pass it nearly whole.
    EXPECT_LT(shown[0][kMiddle + 4], 0.3);
    EXPECT_LT(shown[0][kMiddle - 4], 0.3);
    EXPECT_GT(shown[5][kMiddle], 0.8);
}

TEST(BlurMeter, FindsNoBlurInSharpFramesNorInNothing) {
    EXPECT_GT(measured(patches_of(false)).kept(), 0.95);
    // Without patches there is no sign of a loss, so the answer has to be exactly 1 and not the
    // outcome of 0 / 0.
    EXPECT_EQ(measured({}).kept(), 1);
}

// Chance may make the reference look as if it did not even show itself.
TEST(BurstBlur, MergesNoiseWithoutTexture) {
    std::mt19937 random(1);
    std::normal_distribution<float> noise(500, kNoise);
    std::vector<PatchStack> patches(40, PatchStack(2));
    for (PatchStack& patch : patches)
        for (std::size_t colour = 0; colour < 4; ++colour)
            for (std::size_t frame = 0; frame < 2; ++frame)
                patch.load(frame, colour, [&](int, int) { return noise(random); });
    const BurstBlur blur(measured(patches), 3);
    for (const auto& row : blur.waves)
        for (const BurstBlur::Wave& wave : row) EXPECT_LE(wave.careful, 1);
    std::array<Waves, 4> merged;
    const ColourValues variances = {kNoise * kNoise, kNoise * kNoise, kNoise * kNoise, kNoise * kNoise};
    const float left = merge_patch(patches[0], blur, variances, {300, 1, 0}, merged);
    EXPECT_GT(left, 0.4);
    EXPECT_LE(left, 1);
}

} // namespace nyxe::raw
