#include "nyxa/tone/scale_map.h"

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

namespace nyxe {
namespace {

constexpr int kWhite = (1 << 18) - 1;

// Gray, with a lamp in its middle.
cv::Mat wall_with_lamp(int wall) {
    cv::Mat frame(256, 320, CV_32SC1, cv::Scalar(wall));
    frame(cv::Rect(140, 108, 40, 40)) = cv::Scalar(kWhite);
    return frame;
}

double gain_at(const cv::Mat& scale, int x, int y) { return scale.at<float>(y, x); }

// Shadows are lifted by about the range and by no more than half a stop beyond it, nor by more than 148. However little
// light the scene has, nothing gets darker. A light wall shows what the exposures in between are for.
TEST(ScaleMap, GainsFollowTheRangeUpToTheirLimit) {
    struct Case {
        float range;
        double least, most;
        double wall = 0.18; // as bright as it should become
    };
    for (const Case& expected :
         {Case{-3, 1, 1}, {0, 1, 1.42}, {2, 2.8, 5.66}, {4, 11, 22.63}, {10, 100, 148}, {4, 4.5, 5, 0.72}}) {
        const cv::Mat frame =
            wall_with_lamp(static_cast<int>(kWhite * expected.wall / std::exp2(std::max(expected.range, 0.0f))));
        const cv::Mat scale = find_scale_map(frame, 0, {}, {.range = expected.range});
        EXPECT_EQ(scale.size(), frame.size() / 2);
        EXPECT_GE(gain_at(scale, 10, 10), expected.least) << expected.range;
        EXPECT_LE(gain_at(scale, 10, 10), expected.most + 0.01) << expected.range;
        EXPECT_NEAR(gain_at(scale, 80, 64), 1, 0.05) << expected.range; // the lamp
    }
}

// A gain that is spread over the edge would make the lamp glow.
TEST(ScaleMap, GainsChangeAtTheEdge) {
    const cv::Mat scale = find_scale_map(wall_with_lamp(kWhite / 100), 0, {}, {.range = 4});
    EXPECT_GT(gain_at(scale, 67, 64), 0.8 * gain_at(scale, 55, 64));
    EXPECT_LT(gain_at(scale, 72, 64), 1.3);
}

TEST(ScaleMap, SamplesEndAtWhiteAndKeepTheLeastGain) {
    const cv::Mat frame = (cv::Mat_<int>(2, 4) << 1600, 160000, 1600, 160000, 1600, 160000, 1600, 160000);
    const cv::Mat scale(1, 2, CV_32FC1, cv::Scalar(2));
    cv::Mat output(frame.size(), CV_16UC1);
    apply_scale_map(frame, scale, 1, output, 14);
    EXPECT_EQ(output.at<std::uint16_t>(0, 0), 200);
    EXPECT_EQ(output.at<std::uint16_t>(1, 3), 16383);
    apply_scale_map(frame, scale, 4, output, 14);
    EXPECT_EQ(output.at<std::uint16_t>(0, 0), 400);
}

} // namespace
} // namespace nyxe
