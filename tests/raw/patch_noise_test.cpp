/*
 * Teaches a PatchNoise with random patches of known variance and checks what it then guesses, also
 * for brightnesses it hardly met or never saw. The order is learn for all patches, settle once,
 * then at.
 */
#include "raw/patch_noise.h"

#include <gtest/gtest.h>

#include <random>

namespace nyxe::raw {

namespace {

constexpr int kSide = 1000; // cells of the picture

// Even patches in the middle of the picture, whose noise grows with the light.
struct EvenPatches {
    std::mt19937 random{1};

    static float variance(float light) { return 100 + light; }

    PatchStack operator()(float light) {
        std::normal_distribution<float> noise(light, std::sqrt(variance(light)));
        PatchStack patch(1);
        for (std::size_t colour = 0; colour < 4; ++colour)
            patch.load(0, colour, [&](int, int) { return noise(random); });
        return patch;
    }
};

} // namespace

TEST(PatchNoise, GuessesTheNoiseOfBrightnessesThatAreRare) {
    constexpr int kMiddle = kSide / 2 - kWaves / 2;
    EvenPatches patch_of;
    PatchNoise noise(kSide, kSide);
    for (int i = 0; i < 100; ++i)
        for (const float light : {200.0f, 400.0f, 800.0f}) noise.learn(kMiddle, kMiddle, patch_of(light));
    // A single patch is this dark, against a hundred for each of the others.
    noise.learn(kMiddle, kMiddle, patch_of(20));
    noise.settle();
    for (const float light : {20.0f, 100.0f, 200.0f, 400.0f, 800.0f, 1600.0f, 3200.0f}) {
        // Guesses don't follow the noise down into the dark: 20 has a variance of 120, but is held
        // to 0.8 * 300 = 240, so 168 to 360 passes.
        const float least = std::max(EvenPatches::variance(light), EvenPatches::variance(200) * 0.8f);
        for (const float found : noise.at(kMiddle, kMiddle, patch_of(light))) {
            EXPECT_GT(found, least * 0.7f) << light;
            EXPECT_LT(found, least * 1.5f) << light;
        }
    }
}

} // namespace nyxe::raw
