// What VANTO can do with a merged burst beyond merging it.
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "kinetta/images.h"
#include "vanto/burst.h"
#include "vanto/last_frame.h"
#include "vanto/tone.h"

namespace nyxe::vanto {

namespace {

constexpr int kWidth = 640;
constexpr int kHeight = 480;
constexpr int kBlack = 1024;

struct Frame {
    std::vector<std::uint16_t> samples = std::vector<std::uint16_t>(kWidth * kHeight);
    View<std::uint16_t> view() { return {samples.data(), kWidth, kHeight}; }
};

const RawLayout kLayout = {0, {kBlack, kBlack, kBlack, kBlack}};

double mean_of(Frame& frame, const cv::Rect& area) {
    return cv::mean(cv::Mat(kHeight, kWidth, CV_16UC1, frame.samples.data())(area))[0] - kBlack;
}

// An NV12 picture.
struct Picture {
    cv::Mat luma = cv::Mat(kHeight, kWidth, CV_8UC1);
    cv::Mat chroma = cv::Mat(kHeight / 2, kWidth / 2, CV_8UC2, cv::Scalar(128, 128));

    OvlxImage image() const { return {kPixelsNv12, kWidth, kHeight, {luma.data, chroma.data}, {kWidth, kWidth}}; }
    Picture copy() const { return {luma.clone(), chroma.clone()}; }
};

} // namespace

TEST(BurstTone, OpensShadowsAndKeepsTheOrderOfBrightness) {
    Frame frame; // steps of light, each a quarter stop brighter
    constexpr int kSteps = 40;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            frame.view().at(x, y) =
                static_cast<std::uint16_t>(kBlack + 15000 * std::exp2(0.25 * (x * kSteps / kWidth - kSteps)));
    Frame toned = frame;
    TonemappingBayerResultWithGuided(toned.view(), kLayout, 1, {});
    double before = 0;
    for (int step = 0; step < kSteps; ++step) {
        const cv::Rect area(step * kWidth / kSteps + 4, 200, 8, 80);
        const double now = mean_of(toned, area);
        EXPECT_GE(now, before * 0.92) << step;
        before = now;
        EXPECT_GT(now, (step > 8 && step < 20 ? 2 : 0) * mean_of(frame, area)) << step;
    }
}

TEST(BurstTone, LightsFaces) {
    Frame frame;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) frame.view().at(x, y) = x > 200 && x < 400 && y > 100 && y < 400 ? 3500 : 5000;
    Frame plain = frame;
    Frame lit = frame;
    TonemappingBayerResultWithGuided(plain.view(), kLayout, 1, {});
    BurstTone tone;
    tone.faces = {{200, 100, 400, 400}};
    TonemappingBayerResultWithGuided(lit.view(), kLayout, 1, tone);
    EXPECT_GT(mean_of(lit, {260, 200, 80, 80}), 1.1 * mean_of(plain, {260, 200, 80, 80}));
    EXPECT_NEAR(mean_of(lit, {20, 200, 80, 80}), mean_of(plain, {20, 200, 80, 80}), 40);
}

TEST(LastFrame, AddsItsLightButNothingThatMoved) {
    Picture reference;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) reference.luma.at<std::uint8_t>(y, x) = static_cast<std::uint8_t>(40 + x / 16);
    Picture last = reference.copy();
    last.luma *= 1.5;
    last.chroma.setTo(cv::Scalar(124, 136));
    last.luma(cv::Rect(420, 200, 80, 120)).setTo(30); // someone walked in
    const Picture picture = reference.copy();
    const Picture before = reference.copy();
    ASSERT_EQ(LastFrameFusion(reference.image(), last.image(), picture.image()), KEL_NYXE_OK);
    const auto gain = [&](const cv::Rect& area) {
        return cv::mean(picture.luma(area))[0] / cv::mean(before.luma(area))[0];
    };
    EXPECT_NEAR(gain({60, 100, 160, 200}), 1.5, 0.05);
    EXPECT_NEAR(gain({440, 220, 40, 80}), 1.5, 0.1);
    EXPECT_NEAR(cv::mean(picture.chroma)[0], 124, 1);
    EXPECT_NEAR(cv::mean(picture.chroma)[1], 136, 1);

    OvlxImage raw = picture.image();
    raw.pixelFormat = KEL_NYXE_RAW14;
    EXPECT_EQ(LastFrameFusion(reference.image(), last.image(), raw), KEL_NYXE_ERR_INVALID_PARAM);
}

} // namespace nyxe::vanto
