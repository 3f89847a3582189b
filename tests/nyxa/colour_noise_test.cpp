#include "nyxa/denoise/colour_noise.h"

#include <cmath>
#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "base/bayer.h"

namespace nyxe {

namespace {

constexpr int kWidth = 500; // the last areas are cut
constexpr int kHeight = 260;
constexpr int kSign = 242; // a red sign begins here, within an area

struct Frame {
    std::vector<std::uint16_t> samples = std::vector<std::uint16_t>(kWidth * kHeight);
    int bayer;
    _tag_RAWImage record() {
        return {.data = samples.data(),
                .width = kWidth,
                .height = kHeight,
                .step = 2 * kWidth,
                .depth = 14,
                .bayer = bayer,
                .awb_gain = {2, 1, 1.6f}};
    }
};

// A gray wall with stripes in its brightness, and a sign that is five times as red.
float light(int x, int channel) {
    const float wall = x / 4 % 2 == 0 ? 400.0f : 600.0f;
    return channel == kRed ? wall / 2 * (x < kSign ? 1.0f : 5.0f) : channel == kBlue ? wall / 1.6f : wall;
}

Frame draw(int bayer, float noise) {
    Frame frame{.bayer = bayer};
    std::mt19937 random(3);
    std::normal_distribution<float> spread(0, noise);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            frame.record().view().at(x, y) = static_cast<std::uint16_t>(
                light(x, bayer_channels(bayer)[static_cast<std::size_t>(y % 2 * 2 + x % 2)]) + spread(random) + 0.5f);
    return frame;
}

struct Error {
    double mean, deviation;
};

// Of one colour, between two columns.
Error error_of(Frame& frame, int channel, int left, int right) {
    double sum = 0, squares = 0, count = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = left; x < right; ++x) {
            if (bayer_channels(frame.bayer)[static_cast<std::size_t>(y % 2 * 2 + x % 2)] != channel) continue;
            const double error = frame.record().view().at(x, y) - light(x, channel);
            sum += error;
            squares += error * error;
            ++count;
        }
    return {sum / count, std::sqrt(squares / count)};
}

} // namespace

TEST(ColourNoise, LeavesGrainInBrightnessAloneAndColouredThingsInTheirPlaces) {
    for (int bayer = ZBP_RGGB; bayer <= ZBP_BGGR; ++bayer) {
        SCOPED_TRACE(bayer);
        Frame noisy = draw(bayer, 40), denoised = draw(bayer, 10);
        Frame before = denoised;
        calm_colours(noisy.record(), denoised.record());
        for (const int channel : {kRed, kBlue})
            EXPECT_LT(error_of(denoised, channel, 0, kSign - 16).deviation,
                      0.8 * error_of(before, channel, 0, kSign - 16).deviation);
        for (const auto& [left, right] : {std::pair{kSign - 16, kSign}, {kSign, kSign + 16}})
            EXPECT_NEAR(error_of(denoised, kRed, left, right).mean, 0, 4);
        for (const int channel : {kGreenOnRed, kGreenOnBlue})
            EXPECT_EQ(error_of(denoised, channel, 0, kWidth).deviation, error_of(before, channel, 0, kWidth).deviation);
    }
}

} // namespace nyxe
