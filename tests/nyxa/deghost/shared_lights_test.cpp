#include "nyxa/deghost/shared_lights.h"

#include <cmath>

#include <gtest/gtest.h>

#include "raw/frame_of.h"

namespace nyxe {

namespace {

constexpr int kWidth = 640, kHeight = 480, kWhite = (1 << 14) - 1;

// A shop front in the dark: its light changes from place to place, above the reference's white.
cv::Mat shop_front() {
    cv::Mat light(kHeight, kWidth, CV_32FC1, cv::Scalar(0.02));
    for (int y = 100; y < 400; ++y)
        for (int x = 100; x < 500; ++x) light.at<float>(y, x) = 2 + 0.8f * std::sin(static_cast<float>(x) / 20);
    return light;
}

cv::Mat expose(const cv::Mat& light, float ev) {
    cv::Mat frame;
    cv::Mat(cv::min(light * std::exp2(ev), 1.0)).convertTo(frame, CV_16UC1, kWhite);
    return frame;
}

struct Thumbnails {
    std::vector<AlignedExposure> exposures;
    cv::Mat ghosts;
};

// Of a reference that shows the shop front white, and of this many darker exposures that are near black.
Thumbnails thumbnails(std::size_t darker, int ghosts) {
    const cv::Size size(kWidth / kThumbnailScale, kHeight / kThumbnailScale);
    Thumbnails all = {std::vector<AlignedExposure>(darker + 1), cv::Mat(size, CV_8UC1, cv::Scalar(ghosts))};
    for (std::size_t i = 0; i <= darker; ++i) {
        AlignedExposure& exposure = all.exposures[i];
        exposure.homography = kIdentity;
        exposure.ev = 2 * (static_cast<float>(i) - static_cast<float>(darker));
        cv::Mat thumbnail(size, CV_8UC1, cv::Scalar(20));
        if (i == darker) thumbnail(cv::Rect(25, 25, 100, 75)) = 255;
        for (cv::Mat* plane : {&exposure.gray, &exposure.brightest, &exposure.dimmest}) *plane = thumbnail.clone();
    }
    return all;
}

std::uint8_t at(const cv::Mat& thumbnail, cv::Point place) {
    return thumbnail.at<std::uint8_t>(place / kThumbnailScale);
}

} // namespace

// A hand hides a part of one exposure, whichever it is. Somebody who stands before the light stays a ghost.
TEST(SharedLights, ComeFromTheExposureThatShowsThem) {
    const cv::Mat light = shop_front();
    const cv::Rect hand(200, 0, 120, kHeight), inside(210, 120, 100, 260), person(400, 240, 60, 240);
    cv::Mat seen = light.clone();
    seen(person) = 0.1;
    cv::Mat bright = expose(seen, 0);
    for (const std::size_t covered : {0u, 1u}) {
        Thumbnails small = thumbnails(2, 255);
        std::vector<cv::Mat> darker = {expose(light, -4), expose(light, -2)};
        const cv::Mat whole = darker[covered].clone();
        darker[covered](hand) = 30;
        share_lights(darker, small.exposures, frame_of(bright), small.ghosts);
        EXPECT_LT(cv::norm(darker[covered](inside), whole(inside), cv::NORM_INF), 8) << covered;
        EXPECT_EQ(at(small.ghosts, {260, 200}), 0);
        EXPECT_EQ(at(small.ghosts, {430, 300}), 255);
    }
}

// Beside the hand shines what only the darkest exposure can show.
TEST(SharedLights, TakeNothingFromWhatClips) {
    const cv::Rect hand(200, 0, 120, kHeight), lamp(320, 100, 100, 300);
    cv::Mat light = shop_front();
    light(lamp) = 12;
    cv::Mat bright = expose(light, 0);
    Thumbnails small = thumbnails(2, 0);
    small.exposures[1].brightest(cv::Rect(lamp.tl() / kThumbnailScale, lamp.br() / kThumbnailScale)) = 255;
    std::vector<cv::Mat> darker = {expose(light, -4), expose(light, -2)};
    const cv::Mat whole = darker[0].clone();
    darker[0](hand) = 30;
    share_lights(darker, small.exposures, frame_of(bright), small.ghosts);
    EXPECT_LT(cv::norm(darker[0](lamp), whole(lamp), cv::NORM_INF), 8);
    EXPECT_LT(cv::norm(darker[0](cv::Rect(210, 120, 90, 260)), whole(cv::Rect(210, 120, 90, 260)), cv::NORM_INF), 8);
}

// A red coat passes a blue dress, and both are equally bright.
TEST(SharedLights, AreHiddenByOtherColoursToo) {
    const auto in_colours = [](cv::Mat frame, float red, float blue) {
        for (int y = 0; y < frame.rows; ++y)
            for (int x = 0; x < frame.cols; ++x)
                if (x % 2 == y % 2) frame.at<float>(y, x) *= x % 2 == 0 ? red : blue;
    };
    const cv::Rect coat(200, 0, 120, kHeight);
    cv::Mat dress = shop_front(), passed = dress.clone();
    in_colours(dress, 0.1f, 1);
    in_colours(passed, 1, 0.1f);
    cv::Mat bright = expose(dress, 0);
    passed(coat).copyTo(dress(coat));
    std::vector<cv::Mat> darker = {expose(dress, -2)};
    Thumbnails small = thumbnails(1, 0);
    share_lights(darker, small.exposures, frame_of(bright), small.ghosts);
    EXPECT_EQ(at(small.ghosts, {260, 200}), 255);
    EXPECT_EQ(at(small.ghosts, {430, 300}), 0);
}

} // namespace nyxe
