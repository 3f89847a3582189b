/*
 * Warps frames with known samples and compares the result with the places it should come from.
 * Offsets are given either per thumbnail pixel, as floats, or per block of 16 samples, as whole
 * samples. They tell where in the frame to read: the result at p shows the frame at p plus the
 * offset.
 */
#include "registration/block_warp.h"

#include <gtest/gtest.h>

namespace nyxe {

namespace {

// Each sample tells its own place.
cv::Mat numbered(cv::Size size) {
    // Places stay distinct as long as there are no more than 256 columns and 256 rows.
    cv::Mat frame(size, CV_16UC1);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x) frame.at<std::uint16_t>(y, x) = static_cast<std::uint16_t>(256 * y + x);
    return frame;
}

cv::Mat constant(cv::Size size, float value) { return {size, CV_32FC1, cv::Scalar(value)}; }

} // namespace

TEST(BlockWarp, MovesWholeCellsToTheNearestOne) {
    const struct {
        float offset; // thumbnail pixels
        int samples;
    } cases[] = {{0, 0}, {0.2f, 0}, {0.3f, 2}, {-0.3f, -2}, {0.74f, 2}, {2, 8}};
    for (const cv::Size size : {cv::Size(128, 96), cv::Size(140, 104)}) {
        const cv::Mat frame = numbered(size);
        for (const auto& c : cases) {
            cv::Mat warped(size, CV_16UC1);
            // A thumbnail pixel is 4 samples and a cell is 2, so 0.3 is 1.2 samples or 0.6 cells
            // and becomes one cell, while 0.2 is 0.4 cells and becomes none. Whole cells keep each
            // colour in its place.
            warp_rawimage_by_grid(frame, warped, constant(size / 4, c.offset), constant(size / 4, -c.offset));
            const cv::Rect inner(24, 24, size.width - 48, size.height - 48); // blocks stay inside
            EXPECT_EQ(cv::norm(warped(inner), frame(inner + cv::Point(c.samples, -c.samples)), cv::NORM_INF), 0)
                << c.offset << " " << size;
        }
    }
}

// Only the right lower one of four blocks looks at the white half of the frame: its share shows.
TEST(BlockWarp, BlendsFourBlocksByTheirDistance) {
    cv::Mat frame(64, 128, CV_16UC1, cv::Scalar(0));
    frame.colRange(64, 128) = 6400;
    cv::Mat dx = cv::Mat::zeros(4, 8, CV_32SC1), dy = dx.clone(), warped(frame.size(), CV_16UC1);
    dx.at<int>(2, 2) = 64;
    warp_rawimage(frame, warped, dx, dy);
    const struct {
        int x, y, share; // of 64
    } cases[] = {{24, 24, 0},  {26, 26, 2},  {32, 32, 20}, {38, 24, 4},
                 {38, 38, 56}, {39, 39, 56}, {40, 40, 56}, {54, 40, 4}};
    // The shares fit weights taken at the middle of a cell, between block centres 24 and 40. At
    // (32, 32) the cell is the fifth of eight both ways: (4.5 / 8)^2 * 64 = 20.25, so 20. (38, 38)
    // and (39, 39) share a cell and so a weight.
    for (const auto& c : cases) EXPECT_EQ(warped.at<std::uint16_t>(c.y, c.x), 100 * c.share) << c.x << ", " << c.y;
}

TEST(BlockWarp, OuterColumnsAndRowsKnowOneColumnOrRowOfBlocks) {
    const cv::Mat frame = numbered({64, 64});
    cv::Mat dx = cv::Mat::zeros(4, 4, CV_32SC1), dy = dx.clone(), warped(frame.size(), CV_16UC1);
    dx.col(0) = 2;
    dx.col(3) = -2;
    warp_rawimage(frame, warped, dx, dy);
    // The first block centre is at 8 and the last at 56, so columns 0 to 7 and 56 to 63 have no
    // second column of blocks to blend with.
    for (const int x : {0, 7}) EXPECT_EQ(warped.at<std::uint16_t>(30, x), frame.at<std::uint16_t>(30, x + 2));
    for (const int x : {56, 63}) EXPECT_EQ(warped.at<std::uint16_t>(30, x), frame.at<std::uint16_t>(30, x - 2));
}

TEST(BlockWarp, BadOffsetsStayInsideTheFrame) {
    const cv::Mat frame = numbered({64, 48});
    cv::Mat warped(frame.size(), CV_16UC1);
    for (const float bad : {NAN, INFINITY, -1e30f, 1e30f})
        warp_rawimage_by_grid(frame, warped, constant({16, 12}, bad), constant({16, 12}, bad));
}

} // namespace nyxe
