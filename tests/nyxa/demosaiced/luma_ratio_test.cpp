/*
 * Checks the split of a Bayer frame into a brightness plane and a ratio plane. The gamma tables
 * are tested alone first, then the split of a flat frame, and last the split and join together on
 * a smoothed random frame in four Bayer orders.
 */
#include "nyxa/demosaiced/luma_ratio.h"

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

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

// The brightest colour counts most: 7/16 and 3/16 of each.
TEST(LumaRatio, AGrayFrameIsItsOwnBrightness) {
    const LumaRatio gray = bayerCvtYRatio(frame_of({8, 8}, 3000), 0);
    EXPECT_EQ(gray.luma.at<std::int16_t>(4, 4), build_gamma_lut()[3000]);
    EXPECT_EQ(gray.ratio.at<std::int16_t>(4, 4), 3000 * 16384 / 3001);
}

TEST(LumaRatio, JoinsWhatItHasSplit) {
    cv::Mat frame(130, 70, CV_16UC1);
    cv::randu(frame, 300, 15000);
    cv::blur(frame, frame, {5, 5});
    for (int bayer = 0; bayer < 4; ++bayer) {
        const cv::Mat joined = join(bayerCvtYRatio(frame, bayer));
        cv::Mat error;
        cv::absdiff(joined, frame, error);
        // The error allowed grows with the sample, up to (frame + 1000) / 500: a sample of 300 may
        // be off by 2, one of 15000 by 32.
        EXPECT_EQ(cv::countNonZero(error * 500 > frame + 1000), 0) << bayer;
    }
}

} // namespace nyxe
