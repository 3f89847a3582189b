/*
 * Tone maps a dark wall with and without a person before it, and compares the wall's mean
 * brightness well away from the person. With weights from weigh_still the wall must stay within 2%
 * of the empty scene, and without them white clothes must darken it.
 */
#include "nyxa/tone/still_scene.h"

#include <gtest/gtest.h>

#include "base/bayer.h"
#include "nyxa/tone/single_raw_hdr.h"
#include "nyxa/tone/tone_map.h"

namespace nyxe {
namespace {

constexpr int kWidth = 512, kHeight = 384;

// A wall in the dark, brighter toward its right end, and someone before it.
cv::Mat wall(const cv::Rect& person, float clothes) {
    cv::Mat frame(kHeight, kWidth, CV_32SC1);
    for (int y = 0; y < frame.rows; ++y)
        for (int x = 0; x < frame.cols; ++x) {
            // Light is a share of 2^18: 0.002 gives a sample of 524 at the left edge, 0.00998
            // gives 2617 at the right.
            const float light = 0.002f + 0.008f * static_cast<float>(x) / kWidth;
            frame.at<std::int32_t>(y, x) = static_cast<std::int32_t>(light * 0x1p18f);
        }
    if (!person.empty()) frame(person).setTo(static_cast<int>(clothes * 0x1p18f));
    return frame;
}

cv::Mat shown(const cv::Mat& frame, const cv::Mat& weights) {
    ToneSettings settings = {.range = 5, .strength = 15, .contrast = 10, .protection_centre = 128};
    settings.weights = weights;
    cv::Mat picture(frame.size(), CV_16UC1);
    apply_tone_map(frame, ZBP_RGGB, Single_Raw_HDR(frame, ZBP_RGGB, {}, settings), picture, 14);
    return picture;
}

// How much brighter the wall becomes on the side where nobody is.
double change(const cv::Mat& picture, const cv::Mat& usual) {
    const cv::Rect beside(300, 0, 150, kHeight);
    return cv::mean(picture(beside))[0] / cv::mean(usual(beside))[0] - 1;
}

TEST(StillScene, KeepsItsBrightnessWhoeverPasses) {
    const cv::Rect person(60, 60, 140, 324);
    cv::Mat moved = cv::Mat::zeros(kHeight / 4, kWidth / 4, CV_8UC1);
    // At a quarter of the size the person spans (15, 15, 35, 81), so this covers them with a small
    // margin, down to the last row.
    moved(cv::Rect(14, 14, 38, 82)).setTo(255);
    const cv::Mat empty = shown(wall({}, 0), {});
    for (const float clothes : {0.0005f, 0.01f, 0.06f})
        EXPECT_NEAR(change(shown(wall(person, clothes), weigh_still(moved, 1)), empty), 0, 0.02) << clothes;
    EXPECT_LT(change(shown(wall(person, 0.06f), {}), empty), -0.05);
}

} // namespace
} // namespace nyxe
