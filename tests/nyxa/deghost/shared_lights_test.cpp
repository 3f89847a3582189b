#include "nyxa/deghost/shared_lights.h"

#include <cmath>

#include <gtest/gtest.h>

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

} // namespace

// A hand hides a part of one exposure, whichever it is. Somebody who stands before the light stays a ghost.
TEST(SharedLights, ComeFromTheExposureThatShowsThem) {
    const cv::Mat light = shop_front();
    const cv::Rect hand(200, 0, 120, kHeight), inside(210, 120, 100, 260), person(400, 240, 60, 240);
    cv::Mat seen = light.clone();
    seen(person) = 0.1;
    cv::Mat bright = expose(seen, 0);
    const _tag_RAWImage reference = [&] {
        _tag_RAWImage frame;
        frame.data = bright.ptr<std::uint16_t>();
        frame.width = kWidth, frame.height = kHeight;
        frame.step = 2 * kWidth;
        frame.depth = 14;
        return frame;
    }();
    for (const std::size_t covered : {0u, 1u}) {
        std::vector<AlignedExposure> exposures(3);
        std::vector<cv::Mat> darker;
        for (std::size_t i = 0; i < 3; ++i) {
            exposures[i].ev = 2 * static_cast<float>(i) - 4;
            cv::Mat thumbnail(kHeight / kThumbnailScale, kWidth / kThumbnailScale, CV_8UC1, cv::Scalar(20));
            if (i == 2) thumbnail(cv::Rect(25, 25, 100, 75)) = 255;
            for (cv::Mat* plane : {&exposures[i].gray, &exposures[i].brightest, &exposures[i].dimmest})
                *plane = thumbnail.clone();
            if (i < 2) darker.push_back(expose(light, exposures[i].ev));
        }
        const cv::Mat whole = darker[covered].clone();
        darker[covered](hand) = 30;
        cv::Mat ghosts(kHeight / kThumbnailScale, kWidth / kThumbnailScale, CV_8UC1, cv::Scalar(255));
        share_lights(darker, exposures, reference, ghosts);
        EXPECT_LT(cv::norm(darker[covered](inside), whole(inside), cv::NORM_INF), 8) << covered;
        EXPECT_EQ(ghosts.at<std::uint8_t>(200 / kThumbnailScale, 260 / kThumbnailScale), 0);
        EXPECT_EQ(ghosts.at<std::uint8_t>(300 / kThumbnailScale, 430 / kThumbnailScale), 255);
    }
}

} // namespace nyxe
