#include "nyxa/denoise/blotches.h"

#include <cmath>
#include <random>
#include <vector>

#include <gtest/gtest.h>

namespace nyxe {

namespace {

constexpr int kWidth = 500, kHeight = 260; // the last areas are cut
constexpr int kEdge = 250;                 // a brighter wall begins here, within an area

struct Frame {
    std::vector<std::uint16_t> samples = std::vector<std::uint16_t>(kWidth * kHeight);
    _tag_RAWImage record() {
        return {.data = samples.data(), .width = kWidth, .height = kHeight, .step = 2 * kWidth, .depth = 14};
    }
};

// Two walls under a gentle wave: blotches, if noise is far stronger, or else a texture.
struct Case {
    float wave;
    float noise;     // of the frame as it was
    float brightest; // of the second wall
};

float wave(int x, int y) { return static_cast<float>(std::sin(x / 8.0) * std::cos(y / 9.0)); }

// What is left of the wave, as a share.
double left_of_wave(const Case& each) {
    Frame noisy, denoised;
    std::mt19937 random(5);
    std::normal_distribution<float> spread(0, each.noise);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const float wall = x < kEdge ? 400 : each.brightest;
            denoised.record().view().at(x, y) = static_cast<std::uint16_t>(wall + each.wave * wave(x, y) + 0.5f);
            noisy.record().view().at(x, y) = static_cast<std::uint16_t>(std::max(wall + spread(random), 0.0f));
        }
    even_out_blotches(noisy.record(), denoised.record());
    double product = 0, power = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const float wall = x < kEdge ? 400 : each.brightest;
            EXPECT_NEAR(denoised.record().view().at(x, y), wall, 1.2f * each.wave + 0.005f * wall);
            product += wave(x, y) * (denoised.record().view().at(x, y) - wall);
            power += wave(x, y) * wave(x, y);
        }
    return product / power / each.wave;
}

} // namespace

TEST(Blotches, VanishWhereTheyAreWithinTheNoiseAndEdgesStay) {
    EXPECT_LT(left_of_wave({.wave = 8, .noise = 80, .brightest = 800}), 0.5);
    EXPECT_GT(left_of_wave({.wave = 8, .noise = 8, .brightest = 800}), 0.95) << "a faint texture";
    EXPECT_LT(left_of_wave({.wave = 8, .noise = 80, .brightest = 16000}), 0.5) << "beside a window";
}

} // namespace nyxe
