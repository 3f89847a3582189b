#include "nyxa/denoise/highlights.h"

#include <gtest/gtest.h>

#include "base/mat.h"

namespace nyxe {

// A lamp that moved between the exposures shows in the picture as the darker one has it, from where it is there.
TEST(Highlights, LieWhereEitherExposureHasALight) {
    cv::Mat samples[2] = {cv::Mat(768, 1024, CV_16UC1, cv::Scalar(100)), cv::Mat(768, 1024, CV_16UC1, cv::Scalar(25))};
    _tag_RAWImage frames[2];
    for (int i = 0; i < 2; ++i) {
        frames[i].data = samples[i].ptr<std::uint16_t>();
        frames[i].width = 1024;
        frames[i].height = 768;
        frames[i].step = 2048;
        frames[i].depth = 10;
        frames[i].ev = static_cast<float>(-2 * i);
    }
    samples[1].at<std::uint16_t>(700, 100) = 1000; // noise
    EXPECT_TRUE(find_highlights(frames[0], frames[1]).empty());

    samples[0](cv::Rect(100, 100, 20, 20)) = 1023;
    samples[1](cv::Rect(800, 100, 20, 20)) = 300;
    const cv::Mat areas = find_highlights(frames[0], frames[1]);
    ASSERT_EQ(areas.size(), cv::Size(16, 12));
    EXPECT_NE(areas.at<std::uint8_t>(1, 1), 0);
    EXPECT_NE(areas.at<std::uint8_t>(1, 12), 0);
    EXPECT_EQ(areas.at<std::uint8_t>(1, 6), 0);
    EXPECT_EQ(areas.at<std::uint8_t>(10, 1), 0);
}

} // namespace nyxe
