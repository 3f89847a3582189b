/*
 * Dims samples on a fixed grid in two frames of a shifting wall, runs mend_focus_samples on the
 * records and compares the pixels with clean copies. The dimmed samples have the same place in
 * both frames, while the stripes of the wall move with the hand and have to stay.
 */
#include "raw/focus_samples.h"

#include <gtest/gtest.h>

#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>

#include "frame_of.h"

namespace nyxe {

namespace {

constexpr int kWidth = 1536, kHeight = 1152, kBlack = 1024;

// Two frames of a textured wall with an upright stripe at every 16th column; the hand moves between them.
struct Burst {
    cv::Mat clean[2], samples[2];
    std::vector<_tag_RAWImage> frames;

    explicit Burst(double covered) {
        cv::theRNG().state = 3;
        cv::Mat wall(kHeight, kWidth + 16, CV_64FC1);
        cv::randn(wall, 0, 1500);
        cv::GaussianBlur(wall, wall, {}, 1.5);
        wall += 4000;
        for (int x = 0; x < wall.cols; x += 16) wall.col(x) *= 0.6;
        for (int i = 0; i < 2; ++i) {
            // Frame 1 begins 5 columns further, so its stripes are at x = 11, 27 and so on, those
            // of frame 0 at 0, 16; the dimmed columns 3, 35 meet neither.
            wall.colRange(5 * i, 5 * i + kWidth).convertTo(clean[i], CV_16UC1, 1, kBlack);
            samples[i] = clean[i].clone();
            for (int y = 6; y < kHeight; y += 16)
                for (int x = 3; x < kWidth; x += 32) {
                    std::uint16_t& sample = samples[i].at<std::uint16_t>(y, x);
                    sample = static_cast<std::uint16_t>(kBlack + (1 - covered) * (sample - kBlack));
                }
            frames.push_back(frame_of(samples[i]));
            std::fill_n(frames.back().black_level, 4, kBlack);
        }
    }
};

} // namespace

TEST(FocusSamples, GetTheLightOfTheirNeighbours) {
    Burst burst(0.5);
    EXPECT_EQ(mend_focus_samples(burst.frames), 8);
    for (int i = 0; i < 2; ++i) {
        // Leaves out the outermost dimmed samples on each side. Unmended, one with a light of 4000
        // would lack 2000, more than the 1500 allowed.
        for (int y = 22; y + 16 < kHeight; y += 16)
            for (int x = 35; x + 32 < kWidth; x += 32)
                ASSERT_NEAR(burst.samples[i].at<std::uint16_t>(y, x), burst.clean[i].at<std::uint16_t>(y, x), 1500);
        EXPECT_EQ(cv::countNonZero(burst.samples[i].row(7) != burst.clean[i].row(7)), 0);
    }
}

TEST(FocusSamples, StripesOfTheSceneStay) {
    Burst burst(0);
    EXPECT_EQ(mend_focus_samples(burst.frames), 0);
}

} // namespace nyxe
