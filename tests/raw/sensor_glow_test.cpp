#include "raw/black_model.h"

#include <gtest/gtest.h>

#include <opencv2/core.hpp>

#include "frame_of.h"

namespace nyxe {

namespace {

constexpr int kWidth = 1024, kHeight = 768, kBlack = 1024;

// A dark wall with a lamp, first with a sixteenth of the light; the hand moves by 20 samples. `glow` is added in the
// last corner of both frames, and fades from there. Black lies `offset` above what is reported.
struct Capture {
    cv::Mat samples[2];
    std::vector<_tag_RAWImage> frames;

    explicit Capture(double glow, cv::Size lamp = {150, 100}, double offset = 0) {
        cv::theRNG().state = 3;
        for (int i = 0; i < 2; ++i) {
            cv::Mat exact(kHeight, kWidth, CV_64FC1);
            cv::randn(exact, kBlack + offset, 100);
            exact += i == 0 ? 10 : 160;
            exact(cv::Rect({200 + 20 * i, 200}, lamp)) += i == 0 ? 2000 : 14000;
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x)
                    exact.at<double>(y, x) += glow * std::exp(-std::hypot(kWidth - x, kHeight - y) / 150);
            exact.convertTo(samples[i], CV_16UC1);
            frames.push_back(frame_of(samples[i]));
            frames.back().shutter = i == 0 ? 1 / 160.0f : 1 / 10.0f;
            std::fill_n(frames.back().black_level, 4, kBlack);
        }
    }
    bool calm() {
        std::vector<BlockMeans> blocks(frames.begin(), frames.end());
        return !mend_black(frames, blocks, 1).glow.empty();
    }
    double near_corner() const { return cv::mean(samples[1](cv::Rect(kWidth - 100, kHeight - 100, 100, 100)))[0]; }
};

// Fireworks: a light that was there only while the first frame was taken.
void flash(cv::Mat& samples, cv::Point at) {
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            samples.at<std::uint16_t>(y, x) +=
                static_cast<std::uint16_t>(400 * std::exp(-std::hypot(at.x - x, at.y - y) / 150));
}

} // namespace

TEST(SensorGlow, LeavesTheDarkDark) {
    for (const double lower : {0, 200}) { // the black of the second frame, whose wall is then darker than reported
        Capture capture(400);
        capture.samples[1] -= lower;
        const double wall = kBlack + 160 - lower, before = capture.near_corner() - wall;
        EXPECT_TRUE(capture.calm());
        EXPECT_LT(capture.near_corner() - wall, 0.3 * before);
        EXPECT_NEAR(cv::mean(capture.samples[1](cv::Rect(0, 0, 150, 700)))[0], wall, 4);
    }
}

TEST(SensorGlow, LampsAreNone) {
    Capture capture(0);
    EXPECT_FALSE(capture.calm());
}

TEST(SensorGlow, FireworksAreNone) {
    Capture capture(0);
    flash(capture.samples[0], {kWidth / 2, kHeight / 2});
    EXPECT_FALSE(capture.calm());
}

TEST(SensorGlow, FireworksAtTheEdgeAreNone) {
    for (const double glow : {0.0, 400.0}) {
        Capture capture(glow), between(glow); // another exposure shows whether it is a glow
        if (glow == 0) flash(capture.samples[0], {kWidth, kHeight});
        capture.frames.insert(capture.frames.begin() + 1, between.frames[0]);
        capture.frames[1].shutter = 1 / 40.0f;
        between.samples[0] += 30; // of the wall
        EXPECT_EQ(capture.calm(), glow > 0);
    }
}

TEST(SensorGlow, BlackThatIsHigherBesideAWideWindowIsNone) {
    for (const int width : {300, 600}) {
        Capture capture(0, {width, 450}, 80);
        EXPECT_FALSE(capture.calm()) << width;
    }
}

} // namespace nyxe
