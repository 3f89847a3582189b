/*
 * Checks the arithmetic on whole frames: ConvertRawToCertainBit changes the bit depth, scaleRaw
 * multiplies and clips at white, and revert_scale_colors scales a frame and divides the white
 * balance out of it.
 */
#include "raw/raw_scale.h"

#include <gtest/gtest.h>

#include "nyxe/nyxe.h"

namespace nyxe {

TEST(RawScale, BitDepths) {
    struct Case {
        int from, to, sample, expected;
    };
    // Going up multiplies, so 1023 becomes 1023 * 16 = 16368 and not full white. Going down drops
    // the rest, so 3 / 4 is 0. A sample above its own white, 2000 * 16, is clipped.
    const Case cases[] = {{10, 14, 1023, 16368},  {12, 14, 5, 20}, {14, 14, 16383, 16383},
                          {16, 14, 65535, 16383}, {16, 14, 3, 0},  {10, 14, 2000, 16383}};
    for (const Case& c : cases) {
        cv::Mat samples(3, 19, CV_16UC1, cv::Scalar(c.sample));
        ConvertRawToCertainBit(samples, samples, c.from, c.to);
        EXPECT_EQ(cv::countNonZero(samples != c.expected), 0) << c.from << " to " << c.to;
    }
}

TEST(RawScale, GainsClipAtWhite) {
    const cv::Mat samples = (cv::Mat_<std::uint16_t>(2, 3) << 300, 600, 0, 1023, 511, 1);
    cv::Mat scaled(2, 3, CV_16UC1);
    scaleRaw(samples, scaled, 10, 2.0f);
    EXPECT_EQ(cv::countNonZero(scaled != (cv::Mat_<std::uint16_t>(2, 3) << 600, 1023, 0, 1023, 1022, 2)), 0);
    scaleRaw(samples, scaled, 10, 1e9f);
    EXPECT_EQ(cv::countNonZero(scaled != (cv::Mat_<std::uint16_t>(2, 3) << 1023, 1023, 0, 1023, 1023, 1023)), 0);
}

TEST(RawScale, OutputLosesItsWhiteBalance) {
    const float wb[3] = {2.0f, 1.0f, 1.5f};
    cv::Mat cell(2, 2, CV_16UC1, cv::Scalar(4000));
    // 4000 * 0.25 = 1000, then red / 2 = 500 and blue / 1.5 = 667, rounded.
    revert_scale_colors(cell, wb, ZBP_RGGB, 0.25f, 12);
    EXPECT_EQ(cv::countNonZero(cell != (cv::Mat_<std::uint16_t>(2, 2) << 500, 1000, 1000, 667)), 0) << cell;

    // Zero and infinity can't be divided by, so these colours stay unchanged.
    const float unusable[3] = {0.0f, 1.0f, INFINITY};
    cell = cv::Scalar(16383);
    revert_scale_colors(cell, unusable, ZBP_GBRG, 1.0f, 14);
    EXPECT_EQ(cv::countNonZero(cell != 16383), 0) << cell;

    cv::Mat empty(0, 0, CV_16UC1);
    revert_scale_colors(empty, wb, ZBP_RGGB, 1.0f, 14);
}

} // namespace nyxe
