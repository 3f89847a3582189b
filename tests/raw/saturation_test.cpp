#include "raw/saturation.h"

#include <array>

#include <gtest/gtest.h>

#include <opencv2/core.hpp>

#include "frame_of.h"

namespace nyxe {

namespace {

constexpr int kWidth = 512, kHeight = 256, kBlack = 1024, kWhite = 16383;

// Light that grows from left to right, and an even lamp on top. A sample takes no more than the level of its colour,
// give or take a little.
struct Capture {
    std::array<cv::Mat, 3> samples;
    std::vector<_tag_RAWImage> frames;

    Capture(const std::array<double, 4>& levels, double lamp) {
        cv::theRNG().state = 3;
        for (std::size_t i = 0; i < samples.size(); ++i) {
            const double exposure = i == 0 ? 1 / 16.0 : 1;
            cv::Mat exact(kHeight, kWidth, CV_64FC1), full(kHeight, kWidth, CV_64FC1);
            cv::randn(exact, kBlack, 40);
            cv::randn(full, 0, 60);
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x) {
                    double& sample = exact.at<double>(y, x);
                    sample += exposure * (y < 40 ? lamp : 8000.0 * x / kWidth);
                    const double level = levels[static_cast<std::size_t>(y % 2 * 2 + x % 2)];
                    sample = std::min({sample, level + full.at<double>(y, x), double{kWhite}});
                }
            exact.convertTo(samples[i], CV_16UC1);
            frames.push_back(frame_of(samples[i]));
            frames.back().shutter = static_cast<float>(exposure / 10);
            std::fill_n(frames.back().black_level, 4, kBlack);
        }
    }
};

} // namespace

TEST(Saturation, FullSamplesBecomeWhite) {
    Capture capture({15000, 13500, 13500, 14200}, 40000);
    EXPECT_TRUE(whiten_full_samples(capture.frames, 2));
    EXPECT_GT(cv::mean(capture.samples[1].rowRange(0, 40))[0], kWhite - 10);
    EXPECT_LT(cv::mean(capture.samples[1].rowRange(40, kHeight))[0], 6000);
}

TEST(Saturation, WhiteWallsAndClippedLampsStay) {
    for (const double lamp : {10000.0, 40000.0}) {
        Capture capture({20000, 20000, 20000, 20000}, lamp);
        capture.samples[1].at<std::uint16_t>(100, 100) = 0xFFFF; // a camera may send anything
        EXPECT_FALSE(whiten_full_samples(capture.frames, 2)) << lamp;
    }
}

// With black a little higher than reported, the darkest exposure seems to have more light than its share.
TEST(Saturation, TheDarkStaysDark) {
    struct Case {
        double black, noise;
    };
    for (const Case& c : {Case{1024, 250}, {2080, 40}}) {
        cv::theRNG().state = 3;
        cv::Mat samples[3];
        std::vector<_tag_RAWImage> frames;
        for (cv::Mat& frame : samples) {
            cv::Mat exact(kHeight, kWidth, CV_64FC1);
            cv::randn(exact, c.black + 40, c.noise);
            exact.convertTo(frame, CV_16UC1);
            frames.push_back(frame_of(frame));
            frames.back().shutter = frames.size() == 1 ? 1 / 160.0f : 1 / 10.0f;
            std::fill_n(frames.back().black_level, 4, static_cast<std::uint32_t>(c.black));
        }
        EXPECT_FALSE(whiten_full_samples(frames, 2)) << c.black;
    }
}

} // namespace nyxe
