/*
 * Paints a blue lamp into a gray Bayer frame, lets reduce_hl_blue and warm_blue change a copy in
 * each of the four Bayer orders, and compares the lamp and its surroundings with the untouched
 * original. Both functions also get a quarter-size thumbnail, made from the original.
 */
#include "raw/blue_highlights.h"

#include <gtest/gtest.h>

#include "base/bayer.h"
#include "raw/display_colours.h"
#include "raw/thumbnail.h"

namespace nyxe {

namespace {

constexpr int kBits = 14;
const cv::Rect kLamp(80, 60, 40, 40);

// Gray surroundings with a blue lamp in them.
cv::Mat lamp_at_night(int bayer, const cv::Vec3f& lamp) {
    const std::array<float, 4> blue = bayer_spread(lamp.val, bayer);
    cv::Mat frame(160, 200, CV_16UC1, cv::Scalar(900));
    for (int y = kLamp.y; y < kLamp.br().y; ++y)
        for (int x = kLamp.x; x < kLamp.br().x; ++x)
            frame.at<std::uint16_t>(y, x) =
                static_cast<std::uint16_t>(blue[static_cast<std::size_t>(y % 2 * 2 + x % 2)]);
    return frame;
}

cv::Mat thumbnail_of(const cv::Mat& frame, int bayer) {
    cv::Mat scaled(frame.rows / 4, frame.cols / 4, CV_8UC3), plain = scaled.clone();
    split_raw_bgr_down4(frame, scaled, plain, bayer, {});
    return plain;
}

// In the middle of the lamp, as the sensor sees it.
cv::Vec3f colour_of_lamp(const cv::Mat& frame, int bayer) {
    const std::array<int, 4> at = bayer_positions(bayer);
    const auto sample = [&](BayerChannel channel) {
        const int position = at[static_cast<std::size_t>(channel)];
        // Row 80 and column 100 are even, so adding the row and column of a channel within the 2 x
        // 2 pattern lands on a sample of that channel.
        return static_cast<float>(frame.at<std::uint16_t>(80 + position / 2, 100 + position % 2));
    };
    return {sample(kRed), sample(kGreenOnRed), sample(kBlue)};
}

bool same_around_lamp(const cv::Mat& a, const cv::Mat& b) {
    cv::Mat difference;
    cv::absdiff(a, b, difference);
    // The lamp and 8 samples around it, two pixels of the thumbnail, are left out, as changes may
    // reach a little past its edge.
    difference(kLamp + cv::Size(16, 16) - cv::Point(8, 8)).setTo(0);
    return cv::countNonZero(difference) == 0;
}

} // namespace

TEST(BlueHighlights, BecomeCalmerAndStayBlue) {
    const cv::Matx33f to_display(&raw::kDisplayColours[0][0]);
    for (int bayer = 0; bayer < 4; ++bayer) {
        const cv::Mat original = lamp_at_night(bayer, {3500, 6500, 14000});
        cv::Mat frame = original.clone();
        reduce_hl_blue(frame, thumbnail_of(original, bayer), bayer, kBits);
        EXPECT_TRUE(same_around_lamp(frame, original)) << bayer;
        const cv::Vec3f before = to_display * colour_of_lamp(original, bayer);
        const cv::Vec3f after = to_display * colour_of_lamp(frame, bayer);
        // Calmer means that blue over red falls by more than 40 percent, judged in display colours
        // and not in those of the sensor.
        EXPECT_LT(after[2] / after[0], 0.6f * before[2] / before[0]) << bayer;
        EXPECT_GE(after[2], after[1]) << "not green";
        EXPECT_GE(after[1], after[0]) << "not purple";
    }
}

TEST(BlueHighlights, TakeAWarmerWhiteBalance) {
    for (int bayer = 0; bayer < 4; ++bayer) {
        const cv::Mat original = lamp_at_night(bayer, {3500, 4500, 14000});
        cv::Mat frame = original.clone();
        warm_blue(frame, thumbnail_of(original, bayer), bayer, kBits);
        EXPECT_TRUE(same_around_lamp(frame, original)) << bayer;
        const cv::Vec3f lamp = colour_of_lamp(frame, bayer);
        // Red goes from 3500 to 3850 and blue from 14000 to 12880 while green stays; 2 leaves room
        // for rounding.
        EXPECT_NEAR(lamp[0], 3500 * 1.1f, 2) << bayer;
        EXPECT_EQ(lamp[1], 4500) << bayer;
        EXPECT_NEAR(lamp[2], 14000 * 0.92f, 2) << bayer;
    }
}

} // namespace nyxe
