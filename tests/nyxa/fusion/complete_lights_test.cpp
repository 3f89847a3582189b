// Lights that are clipped, and darker exposures that show them with much noise, in other places or in part.
#include <array>
#include <cmath>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "base/bayer.h"
#include "nyxa/fusion/complete_lights.h"

namespace nyxe {

namespace {

constexpr float kWhite = 16383;
constexpr float kDimmer = 16;       // the darker exposure: 4 stops
using Light = std::array<float, 4>; // by place in the Bayer cell, 1 = white of the brighter exposure

constexpr int kBlotch = 6;

// A frame of two lights, one above the other. Of the noise of so many photons at white a denoiser has left blotches.
cv::Mat expose(const Light& upper, const Light& lower, float gain, float photons) {
    cv::Mat frame(124, 124, CV_16UC1); // no whole number of areas
    cv::Mat blotches((frame.rows / kBlotch + 1) * 2, (frame.cols / kBlotch + 1) * 2, CV_32FC1);
    cv::RNG(1).fill(blotches, cv::RNG::NORMAL, 0, 0.3);
    for (int y = 0; y < frame.rows; ++y)
        for (int x = 0; x < frame.cols; ++x) {
            const float light = gain * (y < 60 ? upper : lower)[static_cast<std::size_t>(y % 2 * 2 + x % 2)];
            // One for each colour: the greens share theirs.
            const float blotch = blotches.at<float>(y / kBlotch * 2 + y % 2 * x % 2, x / kBlotch * 2 + (y % 2 | x % 2));
            const float noisy = light + blotch * std::sqrt(light / photons);
            frame.at<std::uint16_t>(y, x) = cv::saturate_cast<std::uint16_t>(std::min(noisy, 1.0f) * kWhite);
        }
    return frame;
}

// How far the means of its blotches lie from the light, as a share of it: the largest.
float worst_error(const cv::Mat& frame, const cv::Rect& area, const Light& light, float gain = kDimmer) {
    float worst = 0;
    for (int y = area.y; y + kBlotch <= area.br().y; y += kBlotch)
        for (int x = area.x; x + kBlotch <= area.br().x; x += kBlotch)
            for (int place = 0; place < 4; ++place) {
                float sum = 0;
                for (int j = place / 2; j < kBlotch; j += 2)
                    for (int i = place % 2; i < kBlotch; i += 2) sum += frame.at<std::uint16_t>(y + j, x + i);
                const float wanted = light[static_cast<std::size_t>(place)];
                worst = std::max(worst, std::abs(sum / (kBlotch * kBlotch / 4) / kWhite * gain / wanted - 1));
            }
    return worst;
}

} // namespace

TEST(CompleteLights, HaveOneColourForEachLight) {
    const Light warm = {1.5f, 0.8f, 0.8f, 0.4f}, neon = {1.6f, 0.4f, 0.4f, 0.7f}, lamp = {3, 2.5f, 2.5f, 2};
    const cv::Rect upper(0, 0, 124, 54), lower(0, 66, 124, 58);
    for (const Light& other : {neon, lamp}) {
        constexpr float kPhotons = 160;
        const cv::Mat bright = expose(warm, other, 1, 1e6f);
        cv::Mat dark = expose(warm, other, 1 / kDimmer, kPhotons);
        const float noise = kDimmer / kPhotons;
        EXPECT_GT(worst_error(dark, upper, warm), 0.3f);
        complete_lights({dark, kDimmer, 14}, {bright, 1, 14}, noise, ZBP_RGGB);
        EXPECT_LT(worst_error(dark, upper, warm), 0.18f);
        EXPECT_LT(worst_error(dark, lower, other), 0.3f);
    }
}

// What differs by more than noise is real.
TEST(CompleteLights, KeepTheirOwnDetails) {
    const Light warm = {1.5f, 0.8f, 0.8f, 0.4f}, red = {2.5f, 0.8f, 0.8f, 0.4f};
    const cv::Mat bright = expose(warm, warm, 1, 1e6f), dark = expose(warm, red, 1 / kDimmer, 1e6f);
    complete_lights({dark, kDimmer, 14}, {bright, 1, 14}, kDimmer / 6400, ZBP_RGGB);
    EXPECT_LT(worst_error(dark, {0, 78, 124, 46}, red), 0.05f) << "beyond the border";
}

// In the wind a window bar, or a gap to the sky, lies elsewhere in the darker exposure.
TEST(CompleteLights, HideWhatTheDarkerExposureShowsInAnotherPlace) {
    const Light wall = {1.25f, 0.78f, 0.78f, 0.55f};
    const cv::Mat bright = expose(wall, wall, 1, 1e6f);
    const float noise = kDimmer / 25600;
    for (const float other : {0.5f, 3.0f}) {
        cv::Mat dark = expose(wall, wall, 1 / kDimmer, 1e6f);
        dark.rowRange(42, 46) *= other;
        complete_lights({dark, kDimmer, 14}, {bright, 1, 14}, noise, ZBP_RGGB);
        EXPECT_LT(worst_error(dark, {0, 42, 124, 6}, wall), 0.1f) << other;
    }
}

// Both greens see the same light: they differ by noise, and by more than that on a fine line alone.
TEST(CompleteLights, HaveNoGridOfGreens) {
    const Light lamp = {3, 2.5f, 2.5f, 2};
    const cv::Mat bright = expose(lamp, lamp, 1, 1e6f);
    const float noise = kDimmer / 1600;
    const auto calmed = [&](float difference) {
        const Light shown = {3, 2.5f * difference, 2.5f, 2};
        cv::Mat dark = expose(shown, shown, 1 / kDimmer, 1e6f);
        complete_lights({dark, kDimmer, 14}, {bright, 1, 14}, noise, ZBP_RGGB);
        return static_cast<float>(dark.at<std::uint16_t>(60, 61)) / dark.at<std::uint16_t>(61, 60);
    };
    EXPECT_NEAR(calmed(0.85f), 1, 0.02f);
    EXPECT_NEAR(calmed(1.15f), 1, 0.02f);
    EXPECT_GT(calmed(3), 2);
}

// Someone stood before a window and its bar. Neither his outline is left nor a gap in the bar.
TEST(CompleteLights, ShowNothingOfWhoHidThem) {
    const cv::Rect window(400, 160, 800, 800), bar(400, 520, 800, 24), passer(720, 320, 160, 400);
    cv::Mat reference(1536, 2048, CV_16UC1, cv::Scalar(400)), truth;
    reference(window) = kWhite;
    reference(bar) = 2000;
    reference.convertTo(truth, CV_16U, 0.25);
    for (int x = window.x; x < window.br().x; ++x) // an evening sky
        truth.col(x).setTo(4000 + 5 * x, reference.col(x) == kWhite);
    cv::Mat darker = truth.clone();
    darker(passer) = 100;
    complete_lights({darker, 4, 14}, {reference, 1, 14}, 0.01f, ZBP_RGGB);
    const cv::Mat hidden = reference(passer) == kWhite;
    EXPECT_LT(cv::norm(darker(passer), truth(passer), cv::NORM_INF, hidden), 500); // of 7600 to 8400
}

// Lamps, and neon tubes, which clip in red alone.
TEST(CompleteLights, ComeBackToWhereTheReferenceShowsThem) {
    const cv::Point swaying(150, 120), still(400, 120);
    const cv::Rect lamp(swaying - cv::Point(22, 22), cv::Size(44, 44)), other(still - cv::Point(22, 22), lamp.size());
    for (const float other_colours : {1.0f, 0.3f}) {
        const auto with_lamps = [&](const cv::Point& place) {
            cv::Mat frame(480, 640, CV_16UC1, cv::Scalar(kWhite / 128));
            for (const cv::Point& middle : {place, still}) cv::circle(frame, middle, 18, kWhite / 2, cv::FILLED);
            cv::GaussianBlur(frame, frame, {5, 5}, 0);
            for (int y = 0; y < frame.rows; ++y)
                for (int x = 0; x < frame.cols; ++x)
                    if (x % 2 + y % 2 > 0)
                        frame.at<std::uint16_t>(y, x) =
                            static_cast<std::uint16_t>(other_colours * frame.at<std::uint16_t>(y, x));
            return frame;
        };
        const cv::Mat wanted = with_lamps(swaying), before = with_lamps(swaying + cv::Point(7, -4));
        const cv::Mat bright = cv::min(4 * wanted, kWhite), clipped = bright >= kWhite, darker = before.clone();
        complete_lights({darker, 4, 14}, {bright, 1, 14}, 0.01f, ZBP_RGGB);
        const auto error = [&](const cv::Mat& frame, const cv::Rect& area) {
            return cv::norm(frame(area), wanted(area), cv::NORM_L1, clipped(area)) / cv::countNonZero(clipped(area));
        };
        EXPECT_GT(error(before, lamp), 3 * error(darker, lamp)) << other_colours;
        EXPECT_LT(error(darker, other), 0.02 * kWhite) << other_colours;
    }
}

// A red sign, which clips in one colour alone, and a lamp that clips even in the darker exposure: somebody passes them.
TEST(CompleteLights, AreOfOneColourWhereSomebodyHidThem) {
    const Light red = {3, 0.4f, 0.4f, 0.8f}, white = {4, 4, 4, 4};
    for (const Light& light : {red, white}) {
        cv::Mat bright = expose(light, light, 1, 1e6f), dark = expose(light, light, 0.25f, 1e6f);
        dark.colRange(60, 90) = 100;
        complete_lights({dark, 4, 14}, {bright, 1, 14}, 0.01f, ZBP_RGGB);
        EXPECT_LT(worst_error(dark, {0, 0, 124, 120}, light, 4), 0.1f) << light[3];
    }
}

// Neon letters are so bright that they look larger in the darker exposure, and so thin that no area lies within them.
TEST(CompleteLights, NeonLettersAreNotGray) {
    const Light neon = {11, 2, 2, 3.6f}, sign = {0.08f, 0.1f, 0.1f, 0.12f};
    cv::Mat dark = expose(sign, sign, 1 / kDimmer, 1e6f);
    const cv::Mat lit = expose(neon, neon, 1 / kDimmer, 1e6f);
    for (const cv::Rect& stroke : {cv::Rect(27, 21, 10, 39), {51, 21, 10, 39}, {27, 35, 34, 9}})
        lit(stroke).copyTo(dark(stroke));
    const cv::Mat beside = (cv::Mat_<float>(1, 5) << 0.15f, 0, 0.7f, 0, 0.15f); // samples of the same colour
    cv::sepFilter2D(dark, dark, -1, beside, beside);
    const cv::Mat bright = cv::min(kDimmer * dark, kWhite);
    cv::sepFilter2D(dark, dark, -1, beside, beside);
    complete_lights({dark, kDimmer, 14}, {bright, 1, 14}, kDimmer / 25600, ZBP_RGGB);
    for (const int x : {30, 32, 54, 56})
        for (int y = 24; y < 58; y += 2)
            EXPECT_GT(dark.at<std::uint16_t>(y, x), 3.5 * dark.at<std::uint16_t>(y, x + 1)) << x << ", " << y;
}

// A wall that clips in red alone stands before the sky. Who has passed hides both in the darker exposure.
TEST(CompleteLights, WallsKeepTheirColourBehindThoseWhoPass) {
    const float wall[3] = {1.3f, 0.93f, 0.7f};
    cv::Mat bright(256, 256, CV_16UC1), dark(256, 256, CV_16UC1, cv::Scalar(100));
    for (int y = 0; y < 256; ++y)
        for (int x = 0; x < 256; ++x) {
            const float light = y < 100 ? 4 : wall[y % 2 + x % 2];
            bright.at<std::uint16_t>(y, x) = static_cast<std::uint16_t>(kWhite * std::min(light, 1.0f));
            if (x >= 128 && y < 100) dark.at<std::uint16_t>(y, x) = static_cast<std::uint16_t>(kWhite / 4 * light);
        }
    complete_lights({dark, 4, 14}, {bright, 1, 14}, 0.01f, ZBP_RGGB);
    for (int y = 100; y < 256; y += 2)
        for (int x = 0; x < 256; x += 2)
            ASSERT_NEAR(4 * dark.at<std::uint16_t>(y, x) / kWhite, wall[0], 0.2) << x << ", " << y;
}

// The darker exposure shows the lamp farther away than is looked for from its far side.
TEST(CompleteLights, ThatMovedHaveOneColour) {
    constexpr int kSide = 256, kLamp = 32;
    cv::Mat bright(kSide, kSide, CV_16UC1, cv::Scalar(400)), dark(kSide, kSide, CV_16UC1, cv::Scalar(100));
    const cv::Rect lamp(96, 96, kLamp, kLamp), before(136, 96, kLamp, kLamp);
    bright(lamp).setTo(kWhite);
    constexpr int kColour[3] = {14000, 11000, 6000};
    const std::array<int, 4> cell = bayer_spread(kColour, ZBP_RGGB);
    for (int y = before.y; y < before.br().y; ++y)
        for (int x = before.x; x < before.br().x; ++x)
            dark.at<std::uint16_t>(y, x) =
                static_cast<std::uint16_t>(cell[static_cast<std::size_t>(2 * (y % 2) + x % 2)]);
    complete_lights({dark, 4, 14}, {bright, 1, 14}, 0.01f, ZBP_RGGB);
    for (int x = lamp.x; x < lamp.br().x; x += 2) {
        EXPECT_NEAR(dark.at<std::uint16_t>(110, x), kColour[0], 100) << x;
        EXPECT_NEAR(dark.at<std::uint16_t>(111, x + 1), kColour[2], 100) << x;
    }
}

// A sign sways beside larger lights, which look like it where all clip.
TEST(CompleteLights, TakeTheirColourFromNearby) {
    const Light cyan = {1.5f, 2.6f, 2.6f, 3}, lilac = {3, 1.5f, 1.5f, 3};
    cv::Mat bright(256, 1024, CV_16UC1, cv::Scalar(400)), dark(256, 1024, CV_16UC1, cv::Scalar(100));
    const cv::Rect sign(512, 120, 16, 16);
    bright(sign).setTo(kWhite);
    const auto show = [&](const cv::Rect& place, const Light& light) {
        expose(light, light, 0.25f, 1e6f)(cv::Rect({0, 0}, place.size())).copyTo(dark(place));
    };
    show(sign + cv::Point(24, 0), cyan);
    for (const int x : {432, 576}) show({x, 72, 32, 112}, lilac);
    complete_lights({dark, 4, 14}, {bright, 1, 14}, 1e-4f, ZBP_RGGB);
    EXPECT_LT(worst_error(dark, sign, cyan, 4), 0.3f);
}

// A shirt clips in red alone and has moved by a third of its width, before a wall that looks nearly like it once it is
// clipped.
TEST(CompleteLights, WhoWalksHasOneColour) {
    const Light shirt = {1.78f, 0.57f, 0.57f, 0.44f}, wall = {0.94f, 0.66f, 0.66f, 0.42f};
    const cv::Rect now(32, 16, 72, 92), before(8, 16, 72, 92);
    const auto stand = [&](const cv::Rect& place, float gain) {
        cv::Mat frame = expose(wall, wall, gain, 1e6f);
        expose(shirt, shirt, gain, 1e6f)(place).copyTo(frame(place));
        return frame;
    };
    const cv::Mat bright = stand(now, 1), dark = stand(before, 0.25f);
    complete_lights({dark, 4, 14}, {bright, 1, 14}, 1e-4f, ZBP_RGGB);
    EXPECT_LT(worst_error(dark, {38, 24, 60, 78}, shirt, 4), 0.3f) << "the wall shows through";
}

// The wind moves a house with its dark windows before a brighter sky by less than their size.
TEST(CompleteLights, HousesThatSwayAreNoSky) {
    constexpr float kHouse = 1.5f, kSky = 3.5f;
    const auto expose_house = [&](int shift, float gain) {
        cv::Mat frame(512, 1024, CV_32FC1, cv::Scalar(kSky));
        frame.rowRange(160, 512) = kHouse;
        for (int y = 176; y < 480; y += 40)
            for (int x = 24; x < 984; x += 40) frame(cv::Rect(x + shift, y, 14, 18)) = 0.3f;
        cv::Mat samples;
        cv::Mat(cv::min(frame * gain, 1.0f)).convertTo(samples, CV_16U, kWhite);
        return samples;
    };
    const cv::Mat bright = expose_house(0, 1), dark = expose_house(4, 0.25f);
    complete_lights({dark, 4, 14}, {bright, 1, 14}, 1e-4f, ZBP_RGGB);
    cv::Mat light;
    dark.convertTo(light, CV_32F, 4 / kWhite);
    const cv::Mat wall = light(cv::Rect(200, 200, 600, 250)) > 0.5f * (kHouse + kSky);
    EXPECT_LT(cv::countNonZero(wall), 0.03 * static_cast<double>(wall.total()));
}

// A wire thinner than a Bayer cell, before a lamp: each colour shows it in another place.
TEST(MovedLights, FindAWireThatSwings) {
    const auto lamp_behind = [](int wire, float gain) {
        cv::Mat frame(60, 60, CV_16UC1, cv::Scalar(std::min(2 * gain, 1.0f) * kWhite));
        frame.colRange(wire, wire + 2).setTo(0.5f * gain * kWhite);
        return frame;
    };
    const cv::Mat bright = lamp_behind(21, 1);
    const auto moved_at_wire = [&](int wire) {
        const cv::Mat dark = lamp_behind(wire, 1 / kDimmer);
        return moved_lights({dark, kDimmer, 14}, {bright, 1, 14}, 1e-4f).at<std::uint8_t>(15, 10);
    };
    EXPECT_EQ(moved_at_wire(29), 255);
    EXPECT_EQ(moved_at_wire(21), 0);
    EXPECT_EQ(moved_at_wire(22), 0); // no frame lies on another to the sample
}

} // namespace nyxe
