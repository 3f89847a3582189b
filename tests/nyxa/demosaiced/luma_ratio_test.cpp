#include "nyxa/demosaiced/luma_ratio.h"

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "nyxa/demosaiced/completed_exposure.h"

namespace nyxe {
namespace {

constexpr int kWhite = 16383;

cv::Mat frame_of(cv::Size size, int value) { return cv::Mat(size, CV_16UC1, cv::Scalar(value)); }

cv::Mat join(const LumaRatio& planes) {
    cv::Mat frame(planes.luma.size(), CV_16UC1);
    YRatioCvtBayer(planes, frame);
    return frame;
}

} // namespace

TEST(LumaRatio, TheGammaTablesRiseAndUndoEachOther) {
    const GammaTable &there = build_gamma_lut(), &back = build_inverse_gamma_lut();
    EXPECT_EQ(there.front(), 0);
    EXPECT_EQ(there.back(), kWhite);
    EXPECT_TRUE(std::is_sorted(there.begin(), there.end()));
    EXPECT_TRUE(std::is_sorted(back.begin(), back.end()));
    for (std::size_t i = 0; i < there.size(); ++i) EXPECT_NEAR(back[there[i]], i, 2) << i;
}

TEST(LumaRatio, JoinsWhatItHasSplit) {
    cv::Mat frame(130, 70, CV_16UC1);
    cv::randu(frame, 300, 15000);
    cv::blur(frame, frame, {5, 5});
    for (int bayer = 0; bayer < 4; ++bayer) {
        const cv::Mat joined = join(bayerCvtYRatio(frame, bayer));
        cv::Mat error;
        cv::absdiff(joined, frame, error);
        EXPECT_EQ(cv::countNonZero(error * 500 > frame + 1000), 0) << bayer;
    }
}

TEST(LumaRatio, ExposesAsTheCameraWould) {
    const LumaRatio planes = bayerCvtYRatio(frame_of({8, 8}, 3000), 0);
    for (const float gain : {0.25f, 1.0f, 2.0f, 8.0f}) {
        const int expected = std::min(static_cast<int>(3000 * gain), kWhite);
        EXPECT_NEAR(join({expose_luma(planes.luma, gain), planes.ratio}).at<std::uint16_t>(4, 4), expected, 5);
    }
}

// The darker frame shows a lamp that the reference clips, noise where that knows better, and something that has moved.
TEST(CompletedExposure, TakesFromTheDarkerFrameWhatTheReferenceClips) {
    cv::Mat reference = frame_of({96, 96}, 4000), darker = frame_of({96, 96}, 700);
    const cv::Rect lamp(32, 40, 16, 16), moved(70, 4, 16, 16);
    reference(lamp).setTo(kWhite);
    darker(lamp).setTo(9000);
    darker(moved).setTo(15000);
    const cv::Mat exposure = join(complete_exposure(reference, bayerCvtYRatio(reference, 0), 0.25f, {darker, 1}, 0));
    EXPECT_NEAR(exposure.at<std::uint16_t>(48, 40), 9000, 10);
    EXPECT_NEAR(exposure.at<std::uint16_t>(12, 78), 1000, 3);
    EXPECT_NEAR(exposure.at<std::uint16_t>(90, 10), 1000, 3);
}

// A yellow lamp whose green clips even in the darker frame is white; a green sign isn't.
TEST(CompletedExposure, WhitensLampsThatNoExposureKnows) {
    const cv::Mat reference = frame_of({64, 64}, kWhite);
    const auto show = [&](int red) {
        cv::Mat darker = frame_of({64, 64}, kWhite);
        for (int y = 0; y < 64; y += 2)
            for (int x = 0; x < 64; x += 2) {
                darker.at<std::uint16_t>(y, x) = static_cast<std::uint16_t>(red);
                darker.at<std::uint16_t>(y + 1, x + 1) = 6000;
            }
        return join(complete_exposure(reference, bayerCvtYRatio(reference, 0), 0.1f, {darker, 1}, 0));
    };
    EXPECT_GT(show(kWhite).at<std::uint16_t>(31, 31), 16000);
    EXPECT_NEAR(show(1000).at<std::uint16_t>(31, 31), 6000, 20);
}

} // namespace nyxe
