// Highlights that are clipped in some colours, and a darker exposure that shows them with much noise.
#include <array>
#include <cmath>

#include <gtest/gtest.h>
#include <opencv2/core.hpp>

#include "base/bayer.h"
#include "nyxa/fusion/highlight_colours.h"

namespace nyxe {

namespace {

constexpr float kWhite = 16383;
constexpr float kDimmer = 16;       // the darker exposure: 4 stops
using Light = std::array<float, 4>; // by place in the Bayer cell, 1 = white of the brighter exposure

constexpr int kBlotch = 6;

// A frame of two lights, one above the other. Of the noise of so many photons at white a denoiser has left blotches.
cv::Mat expose(const Light& upper, const Light& lower, float gain, float photons) {
    cv::Mat frame(124, 124, CV_16UC1); // no whole number of areas
    cv::Mat blotches((frame.rows / kBlotch + 1) * 2, (frame.cols / kBlotch + 1) * 2, CV_32FC1);
    cv::RNG(1).fill(blotches, cv::RNG::NORMAL, 0, 0.3);
    for (int y = 0; y < frame.rows; ++y)
        for (int x = 0; x < frame.cols; ++x) {
            const float light = gain * (y < 60 ? upper : lower)[static_cast<std::size_t>(y % 2 * 2 + x % 2)];
            // One for each colour: the greens share theirs.
            const float blotch = blotches.at<float>(y / kBlotch * 2 + y % 2 * x % 2, x / kBlotch * 2 + (y % 2 | x % 2));
            const float noisy = light + blotch * std::sqrt(light / photons);
            frame.at<std::uint16_t>(y, x) = cv::saturate_cast<std::uint16_t>(std::min(noisy, 1.0f) * kWhite);
        }
    return frame;
}

// How far the means of its blotches lie from the light, as a share of it: the largest.
float worst_error(const cv::Mat& frame, const cv::Rect& area, const Light& light) {
    float worst = 0;
    for (int y = area.y; y + kBlotch <= area.br().y; y += kBlotch)
        for (int x = area.x; x + kBlotch <= area.br().x; x += kBlotch)
            for (int place = 0; place < 4; ++place) {
                float sum = 0;
                for (int j = place / 2; j < kBlotch; j += 2)
                    for (int i = place % 2; i < kBlotch; i += 2) sum += frame.at<std::uint16_t>(y + j, x + i);
                const float wanted = light[static_cast<std::size_t>(place)];
                worst = std::max(worst, std::abs(sum / (kBlotch * kBlotch / 4) / kWhite * kDimmer / wanted - 1));
            }
    return worst;
}

} // namespace

TEST(HighlightColours, HaveOneColourForEachLight) {
    const Light warm = {1.5f, 0.8f, 0.8f, 0.4f}, neon = {1.6f, 0.4f, 0.4f, 0.7f}, lamp = {3, 2.5f, 2.5f, 2};
    const cv::Rect upper(0, 0, 124, 54), lower(0, 66, 124, 58);
    for (const Light& other : {neon, lamp}) {
        constexpr float kPhotons = 160;
        const cv::Mat bright = expose(warm, other, 1, 1e6f);
        cv::Mat dark = expose(warm, other, 1 / kDimmer, kPhotons);
        const float noise = kWhite * kDimmer / kPhotons;
        EXPECT_GT(worst_error(dark, upper, warm), 0.3f);
        calm_highlight_colours({dark, kDimmer, 14}, {bright, 1, 14}, {1e9f, noise, noise}, ZBP_RGGB, dark);
        EXPECT_LT(worst_error(dark, upper, warm), 0.18f);
        EXPECT_LT(worst_error(dark, lower, other), 0.3f);
    }
}

// What differs by more than noise is real: the light's own details, and what was there in the darker exposure alone.
TEST(HighlightColours, KeepWhatIsNoNoise) {
    const Light warm = {1.5f, 0.8f, 0.8f, 0.4f}, red = {2.5f, 0.8f, 0.8f, 0.4f}, dim = {0.2f, 0.2f, 0.2f, 0.2f};
    struct Case {
        Light shown;
        float photons;
    };
    for (const Case& each : {Case{red, 6400}, Case{dim, 160}}) {
        const cv::Mat bright = expose(warm, warm, 1, 1e6f), dark = expose(warm, each.shown, 1 / kDimmer, 1e6f);
        cv::Mat calmed = dark.clone();
        const float noise = kWhite * kDimmer / each.photons;
        calm_highlight_colours({dark, kDimmer, 14}, {bright, 1, 14}, {1e9f, noise, noise}, ZBP_RGGB, calmed);
        EXPECT_LT(worst_error(calmed, {0, 78, 124, 46}, each.shown), 0.05f) << "beyond the border";
    }
}

// In the wind a window bar, or a gap to the sky, lies elsewhere in the darker exposure.
TEST(HighlightColours, HideWhatTheDarkerExposureShowsInAnotherPlace) {
    const Light wall = {1.25f, 0.78f, 0.78f, 0.55f};
    const cv::Mat bright = expose(wall, wall, 1, 1e6f);
    const float noise = kWhite * kDimmer / 1600;
    for (const float other : {0.5f, 3.0f}) {
        cv::Mat dark = expose(wall, wall, 1 / kDimmer, 1e6f);
        dark.rowRange(42, 46) *= other;
        calm_highlight_colours({dark, kDimmer, 14}, {bright, 1, 14}, {1e9f, noise, noise}, ZBP_RGGB, dark);
        EXPECT_LT(worst_error(dark, {0, 42, 124, 6}, wall), 0.1f) << other;
    }
}

// Both greens see the same light: they differ by noise, and by more than that on a fine line alone.
TEST(HighlightColours, HaveNoGridOfGreens) {
    const Light lamp = {3, 2.5f, 2.5f, 2};
    const cv::Mat bright = expose(lamp, lamp, 1, 1e6f);
    const float noise = kWhite * kDimmer / 1600;
    const auto calmed = [&](float difference) {
        const Light shown = {3, 2.5f * difference, 2.5f, 2};
        cv::Mat dark = expose(shown, shown, 1 / kDimmer, 1e6f);
        calm_highlight_colours({dark, kDimmer, 14}, {bright, 1, 14}, {1e9f, noise, noise}, ZBP_RGGB, dark);
        return static_cast<float>(dark.at<std::uint16_t>(60, 61)) / dark.at<std::uint16_t>(61, 60);
    };
    EXPECT_NEAR(calmed(0.85f), 1, 0.02f);
    EXPECT_NEAR(calmed(1.15f), 1, 0.02f);
    EXPECT_GT(calmed(3), 2);
}

} // namespace nyxe
