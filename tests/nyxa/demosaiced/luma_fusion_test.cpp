/*
 * Even frames whose brightness follows exactly from their exposure are fused, so the expected
 * samples can be worked out by hand. The fixture builds the bracket, the frames and the tuning in
 * an order from dark to bright with the reference last; each test then changes one or two of them
 * before it calls demosaic_g_hdr through fuse, or demosaic_preprocess directly. Both get copies of
 * the darker frames, so the originals stay fit for comparison and for further calls.
 */
#include "nyxa/demosaiced/luma_fusion.h"

#include <cmath>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "nyxa/demosaiced/demosaic_preprocess.h"
#include "raw/raw_filters.h"
#include "raw/wavelet_denoise.h"

namespace nyxe {
namespace {

// Masks and thumbnails are a quarter as wide and high as the frames.
const cv::Size kSize(256, 192), kThumbnail(64, 48);

// Frames of an even wall, with one sample of 8000 light at the reference for each.
class LumaFusion : public testing::Test {
protected:
    // Samples are 8000 * 2^ev, so the stops -4, -2 and 0 give 500, 2000 and 8000.
    explicit LumaFusion(std::vector<float> stops = {-4, -2, 0}) {
        for (const float ev : stops) {
            AlignedExposure exposure;
            exposure.ev = ev;
            exposure.gray = exposure.matched = cv::Mat(kThumbnail, CV_8UC1, cv::Scalar(120));
            exposure.homography = kIdentity;
            bracket.exposures.push_back(exposure);
            frames.emplace_back(kSize, CV_16UC1, cv::Scalar(8000 * std::exp2(ev)));
        }
        for (cv::Mat* mask : {&bracket.masks.ghosts, &bracket.masks.bright_ghosts})
            *mask = cv::Mat::zeros(kThumbnail, CV_8UC1);
        tuning.demosaic_mode = 1;
        merged.width = kSize.width;
        merged.height = kSize.height;
        merged.depth = 14;
        merged.totalGain = 100;
        merged.luxIndex = 600;
    }

    FusionResult fuse() {
        cv::Mat reference = frames.back().clone();
        merged = with_samples(merged, reference);
        return demosaic_g_hdr(bracket, darker(), 1, merged, tuning, picture);
    }
    // True only if no sample differs, so it tells an untouched reference from a fused picture.
    bool is_reference() const { return cv::norm(picture, frames.back(), cv::NORM_INF) == 0; }
    // The reference, being last, is left out.
    std::vector<cv::Mat> darker() const {
        std::vector<cv::Mat> copies;
        for (std::size_t i = 0; i + 1 < frames.size(); ++i) copies.push_back(frames[i].clone());
        return copies;
    }

    AlignedBracket bracket;
    std::vector<cv::Mat> frames;
    effect_param tuning;
    _tag_RAWImage merged;
    cv::Mat picture = cv::Mat(kSize, CV_16UC1);
};

struct TwoExposures : LumaFusion {
    TwoExposures() : LumaFusion({-4, 0}) {}
};

} // namespace

TEST_F(LumaFusion, EndsEarlyWhenThereIsNothingToFuse) {
    struct Case {
        int ghost_rows, difference, bright_ness;
        std::uint32_t lux;
        FusionResult result;
        bool reference;
    };
    constexpr FusionResult kFused = FusionResult::kFused, kNotFused = FusionResult::kNotFused;
    // The limits lie between these cases: 12 of 48 ghost rows, or 25%, still fuse and 13 do not; a
    // difference of 15 fuses and 16 does not.
    for (const Case& expected : {Case{12, 15, 0, 600, kFused, false}, Case{13, 0, 0, 600, kNotFused, true},
                                 Case{0, 16, 0, 600, kNotFused, true},
                                 Case{0, 0, -100, 600, kFused, true}, // a brighter exposure would add nothing
                                 Case{0, 0, -100, 520, kFused, false}}) {
        // The mask is shared by all cases, so the rows of the previous one have to be cleared.
        bracket.masks.ghosts.setTo(0);
        bracket.masks.ghosts.rowRange(0, expected.ghost_rows).setTo(255);
        bracket.exposures[2].avg_lum = expected.difference;
        tuning.bright_ness = expected.bright_ness;
        merged.luxIndex = expected.lux;
        EXPECT_EQ(fuse(), expected.result) << expected.ghost_rows << ' ' << expected.difference;
        EXPECT_EQ(is_reference(), expected.reference) << expected.ghost_rows << ' ' << expected.difference;
    }
}

// Bright things that moved come from the next darker exposure, if that is in place.
TEST_F(LumaFusion, PatchesHighlightsThatMoved) {
    tuning.bright_ness = -100; // ends early: the picture is the patched reference
    // Half of the thumbnail stands for columns 0 to 127 of the picture, so column 20 is patched
    // and column 230 is not.
    bracket.masks.bright_ghosts.colRange(0, 32).setTo(255);
    // Two stops below the reference, 3000 corresponds to 3000 * 4 = 12000 there, which cannot be
    // mistaken for the wall's 8000.
    frames[1].setTo(3000);
    for (const int edges : {1079, 1080}) {
        bracket.masks.hl_edge_diff = edges;
        fuse();
        EXPECT_EQ(picture.at<std::uint16_t>(100, 20), edges == 1079 ? 12000 : 8000);
        EXPECT_EQ(picture.at<std::uint16_t>(100, 230), 8000);
    }
}

TEST_F(LumaFusion, TakesTheNoiseOfTheDarkestExposureByItsGain) {
    cv::randu(frames[0], 400, 600);
    for (const float gain : {0.5f, 2.0f, 100.0f}) {
        cv::Mat expected = frames[0].clone(), work(kSize, CV_16UC1);
        // Below a gain of 1 the fast filter is expected, above it the wavelet filter with a
        // threshold that grows with the gain.
        if (gain < 1)
            fastRawDenoise(expected, work, 0.013f, 14, ZBP_RGGB);
        else
            wavelet_denoise_raw(expected, gain == 2 ? 1.2f : 4.0f, 14, NoiseTest::kEachAlone);
        const DarkerPlanes planes = demosaic_preprocess(bracket, darker(), merged, gain);
        EXPECT_EQ(cv::norm(planes.frames[0], expected, cv::NORM_INF), 0) << gain;
        // The second exposure must come through unchanged at each gain.
        EXPECT_EQ(cv::norm(planes.frames[1], frames[1], cv::NORM_INF), 0) << gain;
    }
}

// A lamp that the search for ghosts has not looked at, the exposure being so dark.
TEST_F(LumaFusion, FindsLightsOfTheDarkestExposureThatMoved) {
    // The constructor gives gray and matched the same pixels, so matched needs its own copy before
    // the lamp is drawn.
    bracket.exposures[0].matched = bracket.exposures[0].matched.clone();
    bracket.exposures[0].matched(cv::Rect(20, 20, 8, 8)).setTo(255);
    const cv::Mat ghosts = demosaic_preprocess(bracket, darker(), merged, 1).base_ghost;
    // The lamp covers 80 to 111 in the frame, so (96, 96) is inside it and column 200 far away.
    EXPECT_EQ(ghosts.at<std::uint8_t>(96, 96), 255);
    EXPECT_EQ(ghosts.at<std::uint8_t>(96, 200), 0);
}

TEST_F(TwoExposures, HaveAThirdBetweenThem) {
    merged.adrc_gain = 1.5f;
    const DarkerPlanes planes = demosaic_preprocess(bracket, darker(), merged, 1);
    // Stops here on a wrong count, since the next lines index both frames.
    ASSERT_EQ(planes.frames.size(), 2);
    EXPECT_EQ(planes.frames[0].at<std::uint16_t>(50, 50), 500);
    // The added exposure lies halfway in stops, at -2: 8000 / 4 = 2000, four times the darkest
    // frame.
    EXPECT_EQ(planes.frames[1].at<std::uint16_t>(50, 50), 2000);
    // 8000 * 1.5 = 12000.
    EXPECT_EQ(planes.brightened.at<std::uint16_t>(50, 50), 12000); // as the merge has brightened the reference
    merged.adrc_gain = 1;
    EXPECT_EQ(fuse(), FusionResult::kFused);
    EXPECT_GT(cv::mean(picture)[0], 4000);
}

} // namespace nyxe
