#include "nyxa/tone/tone_map.h"

#include <algorithm>
#include <cmath>

#include <gtest/gtest.h>

#include "base/bayer.h"
#include "base/tone_tables.h"
#include "nyxa/tone/even_tone.h"
#include "nyxa/tone/single_bayer_hdr.h"
#include "nyxa/tone/toned_picture.h"

namespace nyxe {

namespace {

constexpr int kWhite = 1 << 18;

// The gain falls with brightness: 5 stops in the dark, `at_white` at white.
ToneMap map_with(float at_white) {
    const cv::Size size(4, 3);
    return {cv::Mat(size, CV_32FC1, cv::Scalar(-0.6)), cv::Mat(size, CV_32FC1, cv::Scalar(at_white)), 64};
}

cv::Mat mapped(const cv::Mat& frame, const ToneMap& map) {
    cv::Mat output(frame.size(), CV_16UC1);
    apply_tone_map(frame, ZBP_RGGB, map, output, 14);
    return output;
}

} // namespace

TEST(ToneMap, LightRisesToWhite) {
    for (const float at_white : {0.0f, 0.5f, 3.0f, 6.0f}) {
        cv::Mat steps(16, 64, CV_32SC1);
        for (int i = 0; i < 16; ++i) steps.colRange(4 * i, 4 * i + 4) = cv::Scalar((i + 1) * (kWhite / 16) - (i == 15));
        steps.colRange(0, 4) = cv::Scalar(kWhite / 1000);
        const cv::Mat output = mapped(steps, map_with(at_white));
        EXPECT_GT(output.at<std::uint16_t>(8, 62), 0.99 * 16383) << at_white;
        for (int i = 1; i < 16; ++i)
            EXPECT_GE(output.at<std::uint16_t>(8, 4 * i + 2), 0.998 * output.at<std::uint16_t>(8, 4 * i - 2))
                << at_white;
        EXPECT_LT(output.at<std::uint16_t>(8, 2), 0.1 * 16383) << at_white;
    }
}

// The gain is that of the whole cell, and one colour can be much brighter.
TEST(ToneMap, ColoursStopAtWhite) {
    cv::Mat red(16, 64, CV_32SC1, cv::Scalar(kWhite / 100));
    for (int y = 0; y < red.rows; y += 2)
        for (int x = 0; x < red.cols; x += 2) red.at<int>(y, x) = kWhite * 3 / 4;
    const cv::Mat output = mapped(red, map_with(3));
    EXPECT_NEAR(output.at<std::uint16_t>(8, 32), 16383, 2);
    EXPECT_LT(output.at<std::uint16_t>(8, 33), 2000);
}

// Far above what the picture shows white, lights of every colour shine as gray ones do, and those reach white.
TEST(ToneMap, LightsOfAllColoursShine) {
    for (const cv::Vec3i& colour :
         {cv::Vec3i(1, 1, 1), {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 0, 1}, {1, 1, 0}, {0, 1, 1}}) {
        cv::Mat light(16, 64, CV_32SC1);
        for (int y = 0; y < light.rows; ++y)
            for (int x = 0; x < light.cols; ++x) light.at<int>(y, x) = colour[y % 2 + x % 2] * kWhite / 4;
        double brightest = 0;
        cv::minMaxLoc(mapped(light, map_with(3)), nullptr, &brightest);
        EXPECT_GT(brightest, 0.98 * 16383) << colour;
    }
}

// Letters of light are thinner than the areas that the map tells apart.
TEST(ToneMap, ThinLightsGetTheirOwnGain) {
    constexpr float kDark = -12, kGainOfDark = 5, kLight = -4.5f, kGainOfLight = 3.5f; // in stops
    cv::Mat luminance(384, 512, CV_32FC1), picture(384, 512, CV_16SC1);
    const auto draw = [&](int x, float level, float gain) {
        const auto linear = static_cast<std::size_t>(std::lround(1023 * std::exp2(level + gain)));
        luminance.col(x) = cv::Scalar(std::exp2(level));
        picture.col(x) = cv::Scalar(dro_gamma_lut()[linear] / 16);
    };
    for (int x = 0; x < luminance.cols; ++x) x % 8 < 2 ? draw(x, kLight, kGainOfLight) : draw(x, kDark, kGainOfDark);
    const cv::Mat light(192, 256, CV_32SC1, cv::Scalar(kWhite * std::exp2(kLight)));
    const cv::Mat output = mapped(light, fit_tone_map(luminance, picture, 64));
    EXPECT_NEAR(std::log2(output.at<std::uint16_t>(96, 128) / 16383.0), kLight + kGainOfLight, 0.4);
}

// Black beside a lamp is as black as elsewhere.
TEST(ToneMap, HighlightsDoNotLiftTheDark) {
    const cv::Mat dark(16, 128, CV_32SC1, cv::Scalar(4));
    cv::Mat with_lamp = dark.clone();
    with_lamp.colRange(96, 128) = cv::Scalar(kWhite / 2);
    const cv::Rect beside(0, 0, 80, 16);
    const cv::Mat difference = mapped(with_lamp, map_with(6))(beside) != mapped(dark, map_with(6))(beside);
    EXPECT_EQ(cv::countNonZero(difference), 0);
}

// A face before a bright window in a dark room: the gain of both others suits them all, but the face's.
TEST(ToneMap, FacesBeforeWindowsGetTheirOwnGain) {
    constexpr float kMost = 53, kRoom = -10, kFace = -8, kWindow = -2.5f; // in stops, as the gains
    constexpr float kGainOfFace = 5.5f, kGainOfWindow = 2.2f;
    cv::Mat luminance(384, 512, CV_32FC1), picture(384, 512, CV_16SC1), people = cv::Mat::zeros(96, 128, CV_8UC1);
    const auto draw = [&](const cv::Rect& place, float level, float gain) {
        luminance(place) = cv::Scalar(std::exp2(level));
        picture(place) =
            cv::Scalar(dro_gamma_lut()[static_cast<std::size_t>(std::lround(1023 * std::exp2(level + gain)))] / 16);
    };
    draw({0, 0, 512, 384}, kRoom, std::log2(kMost));
    draw({150, 40, 250, 200}, kWindow, kGainOfWindow);
    draw({230, 100, 60, 80}, kFace, kGainOfFace);
    people(cv::Rect(230 / 4, 100 / 4, 60 / 4, 80 / 4)).setTo(255);
    cv::Mat frame(192, 256, CV_32SC1, cv::Scalar(kWhite * std::exp2(kFace)));
    const auto error = [&](const cv::Mat& mask) {
        const cv::Mat output = mapped(frame, fit_tone_map(luminance, picture, kMost, mask));
        return std::log2(output.at<std::uint16_t>(70, 130) / 16383.0) - kFace - kGainOfFace;
    };
    EXPECT_NEAR(error({}), 0, 0.4);
    EXPECT_NEAR(error(people), 0, 0.2);
}

// A bar's sign is as red as it is, however strong. A lamp is white, as to the eye.
TEST(ToneMap, OnlyLampsGetPaler) {
    const auto blue_in = [](float light, float share, float at_white = 3) {
        cv::Mat frame(16, 64, CV_32SC1);
        for (int y = 0; y < frame.rows; ++y)
            for (int x = 0; x < frame.cols; ++x)
                frame.at<int>(y, x) = static_cast<int>(kWhite * light * (y % 2 == 1 && x % 2 == 1 ? share : 1));
        const cv::Mat output = mapped(frame, map_with(at_white));
        return output.at<std::uint16_t>(9, 33) / static_cast<double>(output.at<std::uint16_t>(8, 32));
    };
    for (const float light : {0.002f, 0.06f, 0.5f}) EXPECT_NEAR(blue_in(light, 0.1f), 0.1, 0.02) << light;
    EXPECT_NEAR(blue_in(0.002f, 0.6f), 0.6, 0.02);
    EXPECT_NEAR(blue_in(0.8f, 0.34f, 2), 0.34, 0.04) << "in a lit street";
    for (const float share : {0.37f, 0.4f, 0.6f}) EXPECT_GT(blue_in(0.8f, share, 3.7f), 0.95) << share;
}

// An edge through the middle of the Bayer cells must not leave bright samples brighter, and dark ones darker, than
// their own side.
TEST(ToneMap, KeepsEdgesFreeOfDots) {
    cv::Mat upright(64, 64, CV_32SC1, cv::Scalar(kWhite / 200));
    upright.colRange(31, 64) = cv::Scalar(kWhite / 4);
    for (const cv::Mat& frame : {upright, cv::Mat(upright.t())}) {
        const cv::Mat output = mapped(frame, map_with(1));
        const int bright = output.at<std::uint16_t>(50, 50), dark = output.at<std::uint16_t>(10, 10);
        for (int y = 0; y < frame.rows; ++y)
            for (int x = 0; x < frame.cols; ++x) {
                const int expected = frame.at<int>(y, x) > kWhite / 100 ? bright : dark;
                ASSERT_NEAR(output.at<std::uint16_t>(y, x), expected, 0.06 * expected) << x << ", " << y;
            }
    }
}

// Highlights are held back so much that a light which gets brighter from row to row would get darker between cells.
TEST(ToneMap, HasNoGridWhereLightRises) {
    cv::Mat down(64, 64, CV_32SC1);
    for (int y = 0; y < down.rows; ++y) down.row(y) = cv::Scalar(kWhite * 0.1 * std::pow(1.04, std::min(y, 56)));
    for (const cv::Mat& frame : {down, cv::Mat(down.t())}) {
        const cv::Mat output = mapped(frame, map_with(0.5f));
        const cv::Point step = frame.data == down.data ? cv::Point(0, 1) : cv::Point(1, 0);
        for (int i = 8; i < 50; ++i) {
            const cv::Point at = i * step + 20 * cv::Point(step.y, step.x);
            ASSERT_GE(output.at<std::uint16_t>(at + step), output.at<std::uint16_t>(at)) << i;
        }
    }
}

// Along a soft diagonal edge red and blue samples with the same light come out alike, or lamps get a coloured rim.
TEST(ToneMap, KeepsDiagonalEdgesGray) {
    for (const int direction : {1, -1})
        for (const int place : {60, 61, 62, 63}) {
            cv::Mat frame(64, 64, CV_32SC1);
            const auto across = [=](int x, int y) { return (direction > 0 ? x + y : x + 63 - y) - place; };
            for (int y = 0; y < frame.rows; ++y)
                for (int x = 0; x < frame.cols; ++x) {
                    const float share = std::clamp(static_cast<float>(across(x, y)) / 4 + 0.5f, 0.0f, 1.0f);
                    frame.at<int>(y, x) = static_cast<int>(kWhite * (0.02f + 0.4f * share));
                }
            const cv::Mat output = mapped(frame, map_with(1));
            float worst = 1;
            for (int y = 20; y < 44; y += 2)
                for (int x = 20; x < 44; x += 2) {
                    const float red = output.at<std::uint16_t>(y, x);
                    const float blue = output.at<std::uint16_t>(direction > 0 ? y - 1 : y + 1, x + 1);
                    worst = std::max({worst, red / blue, blue / red});
                }
            EXPECT_LT(worst, 1.6f) << direction << ", " << place;
        }
}

// They hold the rest back: one as much as another of an eighth of its light that is 13 times as large.
TEST(EvenTone, LightsCountMoreThanTheirArea) {
    const auto offset_beside = [](cv::Size lamp, float light) {
        cv::Mat luminance(128, 160, CV_32FC1, cv::Scalar(0.01));
        luminance.col(0) = cv::Scalar(0.06);
        luminance(cv::Rect({40, 40}, lamp)) = cv::Scalar(light);
        return even_tone_offsets(luminance, exposure_gains(5)).at<std::int16_t>(100, 0);
    };
    const int small = offset_beside({8, 8}, 1);
    EXPECT_LT(small, offset_beside({}, 1) - 100);
    EXPECT_NEAR(small, offset_beside({41, 21}, 0.125f), 20);
}

// It takes mid-tones for half as bright as they are.
TEST(SingleBayerHdr, ThePlainWayBrightensFramesOf14BitsMore) {
    for (const int light : {1500, 3000, 6000}) {
        const auto brightened = [&](Method method) {
            cv::Mat frame(128, 128, CV_16UC1, cv::Scalar(light));
            Single_Bayer_HDR(frame, ZBP_RGGB, 14, {}, 1, 0, method);
            return frame.at<std::uint16_t>(64, 64);
        };
        EXPECT_GT(brightened(Method::kBest), light) << light;
        EXPECT_GT(brightened(Method::kPlain), 1.1 * brightened(Method::kBest)) << light;
        EXPECT_LE(brightened(Method::kPlain), 2 * brightened(Method::kBest)) << light;
    }
}

} // namespace nyxe
