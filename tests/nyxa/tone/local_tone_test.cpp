/*
 * Runs the tone functions on small synthetic images and checks bounds on what comes out.
 * dro_core_process and raw_dro change their image in place, so a test that compares with the input
 * keeps a copy or knows the value it filled in. dro_core_tone_index and dro_core_pyramid_smooth
 * return their result, which is judged by its mean.
 */
#include "nyxa/tone/local_tone.h"

#include <cmath>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "nyxa/tone/raw_dro.h"
#include "nyxa/tone/tone_index.h"

namespace nyxe {

namespace {

// Rises from 0 to 1023 along each row. The width has to be at least 2, or the division is by zero.
cv::Mat ramp(int width, int height) {
    cv::Mat image(height, width, CV_16SC1);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            image.at<std::int16_t>(y, x) = static_cast<std::int16_t>(1023 * x / (width - 1));
    return image;
}

} // namespace

TEST(LocalTone, ChangesNothingWithoutStrengthAndContrast) {
    const cv::Mat before = ramp(256, 40);
    cv::Mat image = before.clone();
    dro_core_process(image, {0, 0});
    EXPECT_LE(cv::norm(image, before, cv::NORM_INF), 3);
}

TEST(LocalTone, LiftsShadowsMoreThanHighlightsAtAnySize) {
    for (const cv::Size size : {cv::Size(256, 192), cv::Size(255, 191), cv::Size(9, 7), cv::Size(3, 1)}) {
        cv::Mat image(size, CV_16SC1, cv::Scalar(120));
        image.colRange(size.width / 2, size.width).setTo(900);
        dro_core_process(image, {40, 0});
        EXPECT_GT(image.at<std::int16_t>(0, 0), 170) << size;
        EXPECT_NEAR(image.at<std::int16_t>(0, size.width - 1), 900, size.width > 9 ? 10 : 150) << size;
    }
}

// Images of any brightness, the middle tones among them, get a steady index.
TEST(LocalTone, HasNoJumpInTheMiddleTones) {
    cv::Mat detail(48, 64, CV_32FC1);
    cv::randu(detail, -100, 100);
    double before = 0;
    // A step of 20 in level has to lower the index by 10, give or take 1. The same noise is used
    // at each level, so it cannot cause a jump.
    for (int level = 6000; level < 8500; level += 20) {
        cv::Mat levels = detail + level;
        const double index = cv::mean(dro_core_tone_index(levels))[0];
        if (level > 6000) {
            EXPECT_NEAR(index, before - 10, 1) << level;
        }
        before = index;
    }
}

TEST(LocalTone, SmoothingKeepsTheMean) {
    for (const cv::Size size : {cv::Size(64, 48), cv::Size(101, 53), cv::Size(5, 3)}) {
        cv::Mat image(size, CV_32FC1);
        cv::randu(image, -500, 1500);
        EXPECT_NEAR(cv::mean(dro_core_pyramid_smooth(image))[0], cv::mean(image)[0], 60) << size;
    }
}

// The thumbnail of this frame has an odd height.
TEST(RawDro, LiftsTheShadowsOfAnySize) {
    for (int bayer = 0; bayer < 4; ++bayer) {
        cv::Mat frame(300, 512, CV_16UC1, cv::Scalar(200)); // 12 bits
        frame.colRange(256, 512).setTo(3600);
        raw_dro(frame, bayer, 12, {50, 10}, 1);
        EXPECT_GT(frame.at<std::uint16_t>(150, 20), 300);
        // Diagonal neighbours sit at different positions of the mosaic and still have to get the
        // same gain.
        EXPECT_EQ(frame.at<std::uint16_t>(150, 20), frame.at<std::uint16_t>(151, 21));
        EXPECT_EQ(frame.at<std::uint16_t>(150, 490), 3600);
    }
    cv::Mat face(64, 64, CV_16UC1, cv::Scalar(400));
    // With both settings at 0 the last argument acts alone: 1.3 * 400 is 520, above the limit of
    // 480.
    raw_dro(face, 0, 12, {0, 0}, 1.3f);
    EXPECT_GT(face.at<std::uint16_t>(32, 32), 480);
}

} // namespace nyxe
