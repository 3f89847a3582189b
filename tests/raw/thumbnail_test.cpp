/*
 * Checks the small pictures made from Bayer frames of one even colour. `colour_field` puts red,
 * green and blue in their places in each 2 x 2 cell, so a single expected value holds for the
 * whole output, whichever pixel is read. Two tests repeat this for the four Bayer orders.
 */
#include "raw/thumbnail.h"

#include <algorithm>
#include <iterator>

#include <gtest/gtest.h>

#include "base/bayer.h"

namespace nyxe {

namespace {

cv::Mat colour_field(cv::Size size, int bayer, const std::array<int, 3>& rgb) {
    cv::Mat frame(size, CV_16UC1);
    const std::array<int, 4> cell = bayer_spread(rgb.data(), bayer);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x)
            frame.at<std::uint16_t>(y, x) =
                static_cast<std::uint16_t>(cell[static_cast<std::size_t>(y % 2 * 2 + x % 2)]);
    return frame;
}

} // namespace

TEST(Thumbnail, ColoursInAllBayerOrders) {
    for (int bayer = 0; bayer < 4; ++bayer) {
        const cv::Mat frame = colour_field({40, 24}, bayer, {1024 + 2048, 1024 + 1024, 1024 + 512});
        cv::Mat scaled(6, 10, CV_8UC3);
        cv::Mat plain(6, 10, CV_8UC3);
        ThumbnailLook look;
        look.black = 1024;
        look.brightness = 2;
        // Without black, red is 2048, green 1024 and blue 512. A gain of 4 lifts blue to 2048,
        // level with red; a sixteenth of these are the ten-bit values below.
        look.wb_gains[2] = 4;
        split_raw_bgr_down4(frame, scaled, plain, bayer, look);
        // 10-bit values of 128 (red, blue) and 64 (green), and twice that.
        EXPECT_EQ(plain.at<cv::Vec3b>(5, 9), cv::Vec3b(5520 >> 6, 3232 >> 6, 5520 >> 6)) << bayer;
        // Brightness 2 takes green from 64 to 128, so it becomes 5520 >> 6 = 86, just what red is
        // in the plain picture.
        EXPECT_EQ(scaled.at<cv::Vec3b>(0, 0), cv::Vec3b(8704 >> 6, 5520 >> 6, 8704 >> 6)) << bayer;
    }
}

TEST(Thumbnail, TheColourMatrixKeepsGrey) {
    const cv::Mat frame = colour_field({16, 16}, ZBP_RGGB, {4096, 4096, 4096});
    cv::Mat scaled(4, 4, CV_8UC3);
    cv::Mat plain(4, 4, CV_8UC3);
    ThumbnailLook look;
    look.colour_matrix = true;
    split_raw_bgr_down4(frame, scaled, plain, ZBP_RGGB, look);
    // 4096 is 256 in ten bits, hence the same 8704 as for the doubled red above.
    EXPECT_EQ(plain.at<cv::Vec3b>(0, 0), cv::Vec3b(8704 >> 6, 8704 >> 6, 8704 >> 6));
}

TEST(Thumbnail, GrayIsMadeOfTheGreens) {
    for (int bayer = 0; bayer < 4; ++bayer) {
        cv::Mat samples = colour_field({32, 16}, bayer, {1000, 200, 1000});
        _tag_RAWImage frame;
        frame.data = samples.ptr<std::uint16_t>();
        frame.width = 32;
        frame.height = 16;
        frame.step = 64;
        frame.depth = 10;
        frame.bayer = bayer;
        std::fill(std::begin(frame.black_level), std::end(frame.black_level), 64);
        frame.ispGain = 1.6f; // rounds to 2
        cv::Mat gray;
        RAWImage_G_downsample(frame, gray);
        ASSERT_EQ(gray.size(), cv::Size(16, 8));
        // Two greens make 400 and their black 128, which leaves 272 * 2 / 8 = 68. Red and blue, at
        // 1000, must not show.
        EXPECT_EQ(cv::countNonZero(gray != (400 - 128) * 2 / 8), 0) << bayer;
    }
}

TEST(Thumbnail, LargestChannel) {
    const cv::Mat bgr(3, 5, CV_8UC3, cv::Scalar(10, 200, 30));
    cv::Mat largest;
    cvtColorBGR2Max(bgr, largest);
    EXPECT_EQ(cv::countNonZero(largest != 200), 0);
}

} // namespace nyxe
