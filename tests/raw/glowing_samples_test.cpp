/*
 * Checks that calm_glowing_samples removes samples that glow in the same place in all frames, and
 * spares lights that are larger or that move. Burst owns the matrices and its records point into
 * them, so the tests add light through at(), run the filter on the records and read the result
 * through at() again.
 */
#include "raw/glowing_samples.h"

#include <gtest/gtest.h>

#include <opencv2/core.hpp>

#include "frame_of.h"

namespace nyxe {

namespace {

constexpr int kWidth = 96, kHeight = 64;

// Noisy frames of a dark wall. The first has a shorter exposure.
struct Burst {
    std::vector<cv::Mat> samples;
    std::vector<_tag_RAWImage> frames;

    Burst() {
        cv::theRNG().state = 5;
        for (int i = 0; i < 5; ++i) {
            // The vector may move its matrices as it grows, but their samples stay where they are,
            // so the pointers in earlier records remain valid.
            samples.emplace_back(kHeight, kWidth, CV_16UC1);
            cv::randn(samples.back(), 1200, 60);
            frames.push_back(frame_of(samples.back()));
        }
    }
    std::uint16_t& at(std::size_t frame, int x, int y) { return samples[frame].at<std::uint16_t>(y, x); }
};

} // namespace

TEST(GlowingSamples, LoseTheirLightInAllFrames) {
    Burst burst;
    // Besides lone samples there is one near the corner, a pair side by side and a full cell of 2
    // x 2, where all four colours glow at once.
    const cv::Point places[] = {{20, 20}, {21, 40}, {70, 33}, {71, 12}, {3, 3},  {50, 50},
                                {51, 50}, {80, 50}, {81, 50}, {80, 51}, {81, 51}};
    for (std::size_t i = 0; i < burst.frames.size(); ++i)
        for (const cv::Point place : places) burst.at(i, place.x, place.y) += 900;
    EXPECT_GE(calm_glowing_samples(burst.frames, 4), 11);
    for (std::size_t i = 0; i < burst.frames.size(); ++i)
        for (const cv::Point place : places) EXPECT_NEAR(burst.at(i, place.x, place.y), 1200, 150) << i << place;
}

// On a tripod stars stay in their places, but no lens makes them as small as a sample. One lies between four of them.
TEST(GlowingSamples, StarsAndMovingLightsStay) {
    Burst burst;
    for (std::size_t i = 0; i < burst.frames.size(); ++i) {
        for (const int left : {10, 30, 70})
            for (int y = -1; y <= 1; ++y)
                for (int x = -1; x <= 1; ++x)
                    burst.at(i, left + x, 30 + y) += x == 0 && y == 0 ? 2000 : x * y == 0 ? 700 : 250;
        for (int y = -1; y <= 2; ++y)
            for (int x = -1; x <= 2; ++x) {
                const bool inner_row = y == 0 || y == 1, inner_column = x == 0 || x == 1;
                burst.at(i, 50 + x, 45 + y) += inner_row && inner_column ? 1500 : inner_row || inner_column ? 200 : 30;
            }
        // Three columns per frame, from 50 to 62, so this light is never in the same place twice.
        burst.at(i, 50 + 3 * static_cast<int>(i), 20) += 3000;
    }
    calm_glowing_samples(burst.frames, 4);
    for (std::size_t i = 0; i < burst.frames.size(); ++i) {
        // The three limits lie 300 below wall plus light, such as 1200 + 2000 - 300 = 2900. That
        // is five deviations of the noise.
        EXPECT_GT(burst.at(i, 30, 30), 2900) << i;
        EXPECT_GT(burst.at(i, 50, 45), 2400) << i;
        EXPECT_GT(burst.at(i, 50 + 3 * static_cast<int>(i), 20), 3900) << i;
    }
}

} // namespace nyxe
