#include "nyxa/denoise/colour_drift.h"

#include <algorithm>
#include <random>

#include <gtest/gtest.h>

#include "nyxa/denoised_frame.h"

namespace nyxe {

namespace {

using Frame = DenoisedFrame;
constexpr int kWidth = Frame::kWidth, kHeight = Frame::kHeight;

// Even gray under noise, cut off at black; and what a denoiser makes of it that keeps that share of the blue.
void draw(float light, float noise, Frame& noisy, Frame& denoised, float blue_kept = 0.9f) {
    std::mt19937 random(3);
    std::normal_distribution<float> spread(light, noise);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            const bool blue = x % 2 == 1 && y % 2 == 1;
            noisy.record().view().at(x, y) = static_cast<std::uint16_t>(std::clamp(spread(random), 0.0f, 16383.0f));
            denoised.record().view().at(x, y) = static_cast<std::uint16_t>(blue ? blue_kept * light : light);
        }
    }
}

double mean_blue(Frame& frame) {
    double sum = 0;
    for (int y = 1; y < kHeight; y += 2)
        for (int x = 1; x < kWidth; x += 2) sum += frame.record().view().at(x, y);
    return sum / (kWidth * kHeight / 4.0);
}

} // namespace

TEST(ColourDrift, GivesWideAreasTheirMeanColourBack) {
    Frame noisy, denoised;
    draw(1000, 200, noisy, denoised);
    restore_mean_colours(noisy.record(), denoised.record());
    EXPECT_NEAR(mean_blue(denoised), 1000, 5);
}

// A denoiser that takes light from a red sign says nothing about the wall beside it.
TEST(ColourDrift, LeavesAWallBesideASignAlone) {
    Frame noisy, denoised;
    draw(600, 50, noisy, denoised);
    for (int y = 0; y < kHeight; y += 2)
        for (int x = 0; x < kWidth; x += 64) {
            noisy.record().view().at(x, y) = 9000;
            denoised.record().view().at(x, y) = 7000;
        }
    restore_mean_colours(noisy.record(), denoised.record());
    for (int x = 2; x < kWidth; x += 2)
        if (x % 64 != 0) {
            ASSERT_NEAR(denoised.record().view().at(x, 100), 600, 12) << x;
        }
}

TEST(ColourDrift, FindsColoursThatAreFaintBesideTheirNoise) {
    Frame noisy, denoised;
    draw(50, 200, noisy, denoised, 0.4f);
    ASSERT_GT(mean_blue(noisy), 80); // black has cut off half of the noise, which is no light
    restore_mean_colours(noisy.record(), denoised.record());
    EXPECT_NEAR(mean_blue(denoised), 50, 5);
}

} // namespace nyxe
