/*
 * Moves raw mosaic frames by offset fields and checks that the four positions of each cell stay
 * apart. The test frame is a formula linear in the cell, so the value after a move can be
 * calculated. Offsets are two float planes a quarter as wide and high as the frame and count in
 * thumbnail pixels, so one unit is four samples or two cells. They are constant or come from
 * get_homo_offset.
 */
#include "registration/raw_warp.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "registration/warp_bilinear.h"

namespace nyxe {

namespace {

// A frame whose four positions are four smooth pictures far apart from each other.
std::uint16_t smooth_sample(double x, double y) {
    // For x = 5, y = 2 the position is 1 and the cell is (2, 1), which gives 6000 + 16 + 4 = 6020.
    const int position = static_cast<int>(y) % 2 * 2 + static_cast<int>(x) % 2;
    const double cell_x = std::floor(x / 2);
    const double cell_y = std::floor(y / 2);
    return static_cast<std::uint16_t>(3000 * (position + 1) + 8 * cell_x + 4 * cell_y);
}

cv::Mat smooth_frame(int width, int height) {
    cv::Mat frame(height, width, CV_16UC1);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) frame.at<std::uint16_t>(y, x) = smooth_sample(x, y);
    return frame;
}

cv::Mat constant(cv::Size size, float value) { return {size, CV_32FC1, cv::Scalar(value)}; }

} // namespace

TEST(RawWarp, MovesEachColourByPartsOfASampleToo) {
    for (const float offset : {0.0f, 0.2f, 0.3f, -0.3f, 2.0f}) { // thumbnail pixels
        for (const cv::Size size : {cv::Size(128, 96), cv::Size(140, 104)}) {
            const cv::Mat frame = smooth_frame(size.width, size.height);
            cv::Mat warped(size, CV_16UC1, cv::Scalar(0));
            const cv::Size thumb(size.width / 4, size.height / 4);
            resample_rawimage(frame, warped, constant(thumb, offset), constant(thumb, -offset));
            // Two cells per unit of offset, to the right at 8 each and up at 4 each: an offset of
            // 2 raises the value by 16.
            const float rise = 2 * offset * (8 - 4);
            // An offset of 2 reaches 8 samples away, so a border of 12 keeps the sources inside
            // the frame.
            for (int y = 12; y < size.height - 12; ++y)
                for (int x = 12; x < size.width - 12; ++x)
                    ASSERT_NEAR(warped.at<std::uint16_t>(y, x), frame.at<std::uint16_t>(y, x) + rise, 1)
                        << offset << " at " << x << ", " << y;
        }
    }
}

TEST(RawWarp, FollowsASlowlyChangingOffsetWithoutMixingColours) {
    const cv::Mat frame = smooth_frame(512, 384);
    cv::Mat dx(96, 128, CV_32FC1);
    cv::Mat dy(96, 128, CV_32FC1);
    // A turn and a zoom about the origin.
    get_homo_offset({1.01, 0.005, 1.0, -0.005, 1.01, 0.5, 0, 0, 1}, dx, dy);
    cv::Mat warped(frame.size(), CV_16UC1);
    resample_rawimage(frame, warped, dx, dy);
    for (int y = 16; y < 360; ++y)
        for (int x = 16; x < 480; ++x) {
            const double cell_x = x / 2 + 2 * dx.at<float>(y / 4, x / 4);
            const double cell_y = y / 2 + 2 * dy.at<float>(y / 4, x / 4);
            const double expected = 3000 * (y % 2 * 2 + x % 2 + 1) + 8 * cell_x + 4 * cell_y;
            // Positions lie 3000 apart, so even one percent of another colour would miss by 30 or
            // more.
            ASSERT_NEAR(warped.at<std::uint16_t>(y, x), expected, 4) << x << ", " << y;
        }
}

TEST(RawWarp, BadOffsetsStayInsideTheFrame) {
    const cv::Mat frame = smooth_frame(64, 48);
    cv::Mat warped(frame.size(), CV_16UC1);
    for (const float bad : {NAN, INFINITY, -1e30f, 1e30f}) {
        resample_rawimage(frame, warped, constant({16, 12}, bad), constant({16, 12}, bad));
        cv::Mat mapX;
        cv::Mat mapY;
        convert2Maps(constant({16, 12}, bad), constant({16, 12}, bad), mapX, mapY);
        EXPECT_TRUE(cv::checkRange(mapX, true, nullptr, 0, 16));
        cv::Mat sampled;
        // The picture is 9 throughout, so another value would mean that something beside it was
        // mixed in.
        warpBilinear(cv::Mat(12, 16, CV_8UC1, cv::Scalar(9)), sampled, mapX, mapY);
        EXPECT_EQ(cv::countNonZero(sampled != 9), 0);
    }
}

TEST(RawWarp, HomographyOffsets) {
    cv::Mat dx(6, 8, CV_32FC1, cv::Scalar(7));
    cv::Mat dy(6, 8, CV_32FC1, cv::Scalar(7));
    get_homo_offset({1, 0, 0, 0, 1, 0, 0, 0, 1}, dx, dy);
    EXPECT_EQ(cv::countNonZero(dx) + cv::countNonZero(dy), 0);
    get_homo_offset({1, 0, 3, 0, 1, 0, -0.5, 0, 1}, dx, dy); // the plane's horizon crosses the image
    // At x = 1 the divisor is 1 - 0.5 = 0.5, so the point goes to 4 / 0.5 = 8, an offset of 7.
    // From x = 2 on the divisor is zero or negative, and the offset is 0.
    EXPECT_FLOAT_EQ(dx.at<float>(0, 1), 4 / 0.5f - 1);
    EXPECT_EQ(dx.at<float>(0, 2), 0);
    EXPECT_EQ(dx.at<float>(0, 5), 0);
}

} // namespace nyxe
