#include "nyxa/demosaiced/raw_hdr_fusion.h"

#include <cmath>

#include <gtest/gtest.h>

#include "nyxa/blend/preference.h"
#include "nyxa/demosaiced/synthetic_exposure.h"

namespace nyxe {
namespace {

constexpr int kWhite = 16383;
const cv::Size kSize(256, 192);
const cv::Mat kNothingMoved = cv::Mat::zeros(48, 64, CV_8UC1);

// Exposures of a gray scene (CV_32FC1, 1 = white of the reference), up to four stops below the reference.
std::vector<LumaRatio> expose(const cv::Mat& scene) {
    std::vector<LumaRatio> exposures;
    for (const float stops : {-4.0f, -2.0f, 0.0f, 1.0f}) {
        cv::Mat frame;
        cv::Mat(cv::min(scene * std::exp2(stops), 1.0) * kWhite).convertTo(frame, CV_16U);
        exposures.push_back(bayerCvtYRatio(frame, 0));
    }
    return exposures;
}

int at(const cv::Mat& plane, int x, int y) { return plane.at<std::int16_t>(y, x); }

} // namespace

TEST(Preference, IsABellThatMayBeFlatOnOneSide) {
    for (const auto shape : {Preference::kBell, Preference::kFlatAbove, Preference::kFlatBelow}) {
        const std::vector<float> table = build_gaussian_lut({100, shape, 32}, 8);
        EXPECT_EQ(table[100], 1);
        EXPECT_NEAR(table[68], shape == Preference::kFlatBelow ? 1 : std::exp(-0.5f), 1e-6);
        EXPECT_NEAR(table[132], shape == Preference::kFlatAbove ? 1 : std::exp(-0.5f), 1e-6);
    }
}

TEST(FusionWeights, SumToFullScaleAndKeepWhatMovedFromTheDarkerExposures) {
    cv::Mat scene(kSize, CV_32FC1, cv::Scalar(0.2));
    scene.colRange(128, 256).setTo(8);
    std::vector<cv::Mat> lumas;
    for (const LumaRatio& exposure : expose(scene)) lumas.push_back(exposure.luma);
    const auto weigh = [&](int moved, int person, int x) {
        const std::vector<cv::Mat> weights = calc_fusion_mask(
            lumas, {cv::Mat(48, 64, CV_8UC1, cv::Scalar(moved)), cv::Mat(48, 64, CV_8UC1, cv::Scalar(person)), true});
        std::array<int, 4> found;
        for (std::size_t k = 0; k < found.size(); ++k) found[k] = at(weights[k], x, 96);
        EXPECT_NEAR(found[0] + found[1] + found[2] + found[3], kWhite, 5);
        return found;
    };
    const auto light = weigh(0, 0, 200), dark = weigh(0, 0, 50);
    EXPECT_GT(light[0] + light[1], kWhite / 2);
    EXPECT_GT(dark[2] + dark[3], 0.9 * kWhite);
    const auto moved_light = weigh(255, 0, 200);
    EXPECT_LT(moved_light[0] + moved_light[1], 5);
    EXPECT_LT(weigh(0, 255, 200)[0] + weigh(0, 255, 200)[1], 5);
}

// Five stops of light on one wall: no ring may lie around the lamp that lights it.
TEST(RawHDRFusion, BrighterAreasComeOutBrighter) {
    int before = 0;
    for (float stops = -5; stops <= 4; stops += 0.5f) {
        std::vector<LumaRatio> exposures = expose(cv::Mat(kSize, CV_32FC1, cv::Scalar(std::exp2(stops))));
        const std::vector<cv::Mat> lumas = {exposures[0].luma, exposures[1].luma, exposures[2].luma, exposures[3].luma};
        const std::vector<cv::Mat> weights = calc_fusion_mask(lumas, {kNothingMoved});
        double blended = 0;
        for (std::size_t k = 0; k < lumas.size(); ++k)
            blended += static_cast<double>(at(lumas[k], 128, 96)) * at(weights[k], 128, 96) / kWhite;
        EXPECT_GT(blended, before - 150) << stops;
        before = static_cast<int>(blended);
    }
}

// A lamp stays white whether or not the darker exposures show it in its place, and the wall keeps its brightness.
TEST(RawHDRFusion, KeepsLampsWhite) {
    cv::Mat scene(kSize, CV_32FC1, cv::Scalar(0.1));
    scene(cv::Rect(100, 80, 24, 24)).setTo(20);
    cv::Mat moved = kNothingMoved.clone();
    moved(cv::Rect(20, 15, 16, 16)).setTo(255);
    for (const cv::Mat& ghosts : {kNothingMoved, moved}) {
        std::vector<LumaRatio> exposures = expose(scene);
        if (cv::countNonZero(ghosts) > 0) exposures[0] = exposures[1] = expose(scene * 0 + 0.1)[1];
        const LumaRatio fused = RawHDRFusion_1(exposures, {ghosts, {}, false, false, 128});
        EXPECT_GT(at(fused.luma, 112, 92), 0.97 * kWhite);
        EXPECT_NEAR(at(fused.ratio, 112, 92), 16384, 200);
        EXPECT_NEAR(at(fused.luma, 20, 20), at(fused.luma, 230, 170), 0.08 * kWhite);
    }
}

TEST(SyntheticExposure, OpensShadowsAsFarAsThereIsLight) {
    // A fifth of the picture is dark, two fifths are in the middle.
    cv::Mat thumbnail(10, 10, CV_8UC1, cv::Scalar(220));
    thumbnail.rowRange(0, 2).setTo(40);
    thumbnail.rowRange(2, 6).setTo(120);
    effect_param tuning;
    EXPECT_NEAR(choose_scale_ev(thumbnail, 120, 400, false, tuning), 0.7, 1e-4);
    EXPECT_NEAR(choose_scale_ev(thumbnail, 120, 400, true, tuning), 1.1, 1e-4);
    tuning.bright_ness = -50;
    EXPECT_EQ(choose_scale_ev(thumbnail, 120, 400, false, tuning), 0);
    tuning.bright_ness = 0;
    const cv::Mat black(10, 10, CV_8UC1, cv::Scalar(10));
    EXPECT_NEAR(choose_scale_ev(black, 120, 400, false, tuning), 1.2, 1e-4);
    EXPECT_NEAR(choose_scale_ev(black, 165, 600, false, tuning), 0.5, 1e-4);
    EXPECT_NEAR(choose_scale_ev(black, 300, 400, false, tuning), 0.1, 1e-4);
}

} // namespace nyxe
