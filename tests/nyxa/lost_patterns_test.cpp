#include "nyxa/denoise/lost_patterns.h"

#include <algorithm>
#include <cmath>
#include <random>

#include <gtest/gtest.h>

#include "nyxa/denoised_frame.h"

namespace nyxe {

namespace {

constexpr int kWidth = DenoisedFrame::kWidth, kHeight = DenoisedFrame::kHeight;
constexpr int kCloth = 250; // its left border
constexpr float kLight = 2000, kNoise = 40;

float weave(int x, int y) { return static_cast<float>(std::sin(x / 2 * 1.9) + std::sin(y / 2 * 1.9)); }

struct Restored {
    double pattern; // its share that is back in the cloth
    double noise;   // what has changed beside it, as a share of what was taken away
};

// A wall and a cloth before it, of which the denoiser has left nothing but their mean.
Restored restore(float strength, float edge = 0) {
    DenoisedFrame noisy, denoised;
    std::mt19937 random(3);
    std::normal_distribution<float> spread(0, kNoise);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const float cloth = x >= kCloth ? strength * weave(x, y) : 0;
            const float lost = x / 2 == 60 ? edge : 0; // a line
            noisy.record().view().at(x, y) = static_cast<std::uint16_t>(kLight + cloth + lost + spread(random));
            denoised.record().view().at(x, y) = static_cast<std::uint16_t>(kLight);
        }
    restore_patterns(noisy.record(), denoised.record());
    constexpr int kFade = 48;
    double product = 0, power = 0, squares = 0, count = 0;
    for (int y = kFade; y < kHeight - kFade; ++y)
        for (int x = kFade; x < kWidth - kFade; ++x) {
            const float changed = denoised.record().view().at(x, y) - kLight;
            if (x >= kCloth + kFade) {
                product += changed * weave(x, y);
                power += weave(x, y) * weave(x, y);
            } else if (x < kCloth - kFade && std::abs(x - 120) > 4) {
                squares += changed * changed;
                ++count;
            }
        }
    return {strength > 0 ? product / power / strength : 0, std::sqrt(squares / count) / kNoise};
}

} // namespace

TEST(LostPatterns, ComeBackAndNoiseDoesNot) {
    const Restored cloth = restore(40);
    EXPECT_GT(cloth.pattern, 0.85);
    EXPECT_LT(cloth.pattern, 1.15);
    EXPECT_LT(cloth.noise, 0.03);
    EXPECT_LT(restore(0).noise, 0.03);
    EXPECT_LT(restore(0, 400).noise, 0.05) << "a line has no waves beside it";
}

} // namespace nyxe
