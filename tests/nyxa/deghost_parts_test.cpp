// The pieces that ghost masks, exposure weights and colour corrections are made of.
#include <cmath>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "base/guided_filter.h"
#include "base/mat.h"
#include "nyxa/deghost/face_light.h"
#include "nyxa/deghost/ghost_area.h"
#include "nyxa/deghost/highlight_weights.h"
#include "nyxa/deghost/masks.h"
#include "nyxa/deghost/red_area.h"
#include "nyxa/denoise/blue_lights.h"
#include "nyxa/denoise/purple_fringe.h"
#include "nyxa/denoise/soft_calming.h"
#include "nyxa/tuning/mode_choices.h"
#include "raw/frame_of.h"

namespace nyxe {

namespace {

constexpr int kWhite = (1 << 14) - 1;

// Boxes must lie within the size, which is given as width and height; where they overlap, the mask
// simply stays 255.
cv::Mat mask_with(cv::Size size, std::initializer_list<cv::Rect> boxes) {
    cv::Mat mask = cv::Mat::zeros(size, CV_8UC1);
    for (const cv::Rect& box : boxes) mask(box) = cv::Scalar(255);
    return mask;
}

} // namespace

// The maps give bright things that moved to the exposure below the reference, unless they cover too much and no
// portrait says that there are people; and the portrait to the reference.
TEST(HighlightWeights, SettleGhosts) {
    constexpr int kSide = 160;
    // Row 20 lies in the bright ghosts and in the portrait, row 58 in the bright ghosts alone, and
    // row 145 in neither. Map 1 belongs to the exposure below the reference and map 2 to the
    // reference.
    const auto weights = [&](int bright_rows, bool portrait) {
        const cv::Size size(kSide, kSide);
        const cv::Mat gray(size, CV_8UC1, cv::Scalar(100));
        std::vector<AlignedExposure> exposures(3);
        for (AlignedExposure& exposure : exposures) exposure.gray = exposure.brightest = exposure.matched = gray;
        // Everything counts as moved; only the upper rows count as bright.
        GhostMasks masks = {cv::Mat(size, CV_8UC1, cv::Scalar(255)), mask_with(size, {{0, 0, kSide, bright_rows}})};
        const cv::Mat people = portrait ? mask_with(size, {{0, 0, kSide, 40}}) : cv::Mat();
        const auto maps = calc_hl_ghost_area(exposures, cv::Mat(size, CV_16UC1, cv::Scalar(1600)), masks, people);
        return std::array{maps[1].at<std::uint8_t>(20, 80), maps[1].at<std::uint8_t>(58, 80),
                          maps[2].at<std::uint8_t>(20, 80), maps[2].at<std::uint8_t>(145, 80)};
    };
    using Four = std::array<std::uint8_t, 4>;
    EXPECT_EQ(weights(70, false), (Four{128, 128, 0, 128})); // 11200 pixels
    // One more row makes 11360 pixels, which is too many without a portrait, so the reference
    // takes the bright ghosts.
    EXPECT_EQ(weights(71, false), (Four{0, 0, 128, 128}));
    // The portrait lifts the limit: row 58 goes to the darker exposure again, while row 20, inside
    // the portrait, stays with the reference.
    EXPECT_EQ(weights(71, true), (Four{0, 128, 128, 128}));
}

TEST(Masks, GrowAndShrinkByCrosses) {
    cv::Mat mask = mask_with({20, 20}, {{10, 10, 1, 1}});
    dilate_mask_cross(mask, 2);
    // Two steps of a cross make a diamond with rows of 1, 3, 5, 3 and 1 pixels.
    EXPECT_EQ(cv::countNonZero(mask), 13);
    erode_mask_cross(mask, 2);
    EXPECT_EQ(cv::countNonZero(mask), 1);

    cv::Mat full = mask_with({20, 20}, {{0, 0, 20, 20}});
    erode_mask_cross(full, 3); // what lies outside does not eat into the border
    EXPECT_EQ(cv::countNonZero(full), 400);
}

TEST(Masks, RegionsAreKeptOrFilledByTheirArea) {
    cv::Mat mask = mask_with({40, 40}, {{2, 2, 5, 3}, {10, 10, 4, 4}, {30, 30, 3, 3}, {33, 33, 3, 3}});
    // The box of exactly 16 stays, so a region is removed only when it is smaller than the limit.
    remove_small_regions(mask, 16); // 15 pixels go; two boxes that touch at a corner are one region of 18
    EXPECT_EQ(cv::countNonZero(mask), 16 + 18);

    cv::Mat ring = mask_with({40, 40}, {{10, 10, 12, 12}});
    // The hole has 9 pixels, which leaves 144 - 9 = 135. It survives a limit of 8 and is filled at
    // 9, so for holes the limit itself is included.
    ring(cv::Rect(14, 14, 3, 3)) = cv::Scalar(0);
    fill_small_holes(ring, 8);
    EXPECT_EQ(cv::countNonZero(ring), 135);
    fill_small_holes(ring, 9);
    EXPECT_EQ(cv::countNonZero(ring), 144);
}

TEST(Masks, OnlyTouchedAndOnlyBrightRegionsAreChosen) {
    const cv::Mat candidates = mask_with({60, 60}, {{0, 0, 10, 10}, {30, 30, 10, 10}});
    const cv::Mat seeds = mask_with({60, 60}, {{5, 5, 10, 10}, {35, 35, 4, 4}});
    // A chosen region is returned whole, not just its overlap. The seeds have 100 and 16 pixels
    // and overlap their boxes in 25 and 16. A limit of 64 leaves one box, which the overlaps
    // alone, both smaller, could not explain.
    EXPECT_EQ(cv::countNonZero(overlapping_regions(candidates, seeds, 64)), 100);
    EXPECT_EQ(cv::countNonZero(overlapping_regions(candidates, seeds, 0)), 200);

    cv::Mat luma(60, 60, CV_8UC1, cv::Scalar(100));
    luma(cv::Rect(0, 0, 4, 3)) = cv::Scalar(255);    // 12 bright pixels are too few
    luma(cv::Rect(30, 30, 13, 1)) = cv::Scalar(255); // 10 of these 13 lie in the region
    // These three bring the second region to 13 bright pixels, one more than the first has. The 3
    // pixels of the longer row that lie outside must not be counted.
    luma(cv::Rect(30, 31, 3, 1)) = cv::Scalar(255);
    const cv::Mat bright = select_bright_regions(candidates, luma, 240, 0.05f);
    EXPECT_EQ(cv::countNonZero(bright), 100);
    EXPECT_EQ(cv::countNonZero(bright(cv::Rect(30, 30, 10, 10))), 100);
}

TEST(GuidedCoefficients, KeepFlatAreasAndFollowEdges) {
    const cv::Mat flat(40, 40, CV_8UC1, cv::Scalar(90));
    const GuidedModel even = fit_guided_model(flat, cv::Mat(40, 40, CV_8UC1, cv::Scalar(64)), 8, 1);
    // A flat guide has no variance, so the slope is zero and the offset alone carries the mean of
    // the input, 64.
    EXPECT_NEAR(cv::norm(even.a, cv::NORM_INF), 0, 1e-3);
    EXPECT_NEAR(cv::norm(even.b, cv::Mat(40, 40, CV_32FC1, cv::Scalar(64)), cv::NORM_INF), 0, 1e-2);

    cv::Mat edge(40, 40, CV_8UC1, cv::Scalar(20));
    edge.colRange(20, 40) = cv::Scalar(220);
    const GuidedModel steep = fit_guided_model(edge, edge, 8, 1);
    // With the guide as its own input the slope is variance / (variance + regularisation). Half 20
    // and half 220 give a variance of 10000, so it comes close to 1.
    EXPECT_GT(steep.a.at<float>(20, 20), 0.9f);
    // Columns 19 and 20 are the two sides of the edge, 0 and 39 the borders, where the window is
    // cut off.
    for (const int x : {0, 19, 20, 39}) {
        const float smooth = steep.a.at<float>(20, x) * edge.at<std::uint8_t>(20, x) + steep.b.at<float>(20, x);
        EXPECT_NEAR(smooth, edge.at<std::uint8_t>(20, x), 1);
    }
}

TEST(ReferenceGreens, ReachTheSameWhiteAtEveryDepthAndOrder) {
    for (const int bits : {10, 12, 14})
        for (int bayer = ZBP_RGGB; bayer <= ZBP_BGGR; ++bayer) {
            cv::Mat frame = cv::Mat::zeros(8, 8, CV_16UC1);
            const bool first = bayer == ZBP_GRBG || bayer == ZBP_GBRG; // green begins the even rows
            for (int y = 0; y < 8; ++y)
                for (int x = 0; x < 8; ++x)
                    if (((x + y) % 2 == 0) == first)
                        frame.at<std::uint16_t>(y, x) = static_cast<std::uint16_t>((1 << bits) - 1);
            const cv::Mat greens = downsample4_G(frame, {2, 2}, bayer, bits);
            // Results are on a scale of 12 bits: 1023 * 4 = 4092, 4095 as it is, and 16383 / 4 =
            // 4095 rounded down.
            EXPECT_EQ(greens.at<std::uint16_t>(1, 1), bits == 10 ? 4092 : 4095) << bits << " bits, order " << bayer;
        }
}

// A night of even gray in three exposures.
class ExposureWeights : public testing::Test {
protected:
    static constexpr int kSide = 160;
    // With 14400 pixels the box is above the limit for bright ghosts, and it contains the middle,
    // where the weights are read.
    const cv::Rect box_ = {20, 20, 120, 120};
    const cv::Mat nothing_ = cv::Mat::zeros(kSide, kSide, CV_8UC1);
    const cv::Mat inside_ = mask_with({kSide, kSide}, {box_});
    // They run from dark to bright, and the reference is the last.
    std::vector<AlignedExposure> exposures_{3};

    ExposureWeights() {
        for (AlignedExposure& exposure : exposures_)
            exposure.gray = exposure.matched = exposure.brightest = cv::Mat(kSide, kSide, CV_8UC1, cv::Scalar(100));
    }

    // Of each exposure in the middle.
    std::array<int, 3> find(const GhostMasks& masks, const cv::Mat& portrait = {}, int green = 0) const {
        const cv::Mat greens(kSide, kSide, CV_16UC1, cv::Scalar(green));
        const std::vector<cv::Mat> weights = calc_hl_ghost_area(exposures_, greens, masks, portrait);
        std::array<int, 3> middle;
        for (std::size_t i = 0; i < 3; ++i) middle[i] = weights[i].at<std::uint8_t>(kSide / 2, kSide / 2);
        return middle;
    }
};

TEST_F(ExposureWeights, WhatMovedComesFromOneExposure) {
    using Weights = std::array<int, 3>;
    // These 10000 pixels are few enough to pass as a lamp.
    const cv::Mat fewer = mask_with({kSide, kSide}, {{30, 30, 100, 100}});
    // A portrait counts from 128 on, so 127 lies just below.
    const cv::Mat person = inside_ * (128.0 / 255), nearly = inside_ * (127.0 / 255);
    EXPECT_EQ(find({nothing_, nothing_}), (Weights{255, 128, 128}));
    EXPECT_EQ(find({inside_, nothing_}), (Weights{0, 0, 128}));
    EXPECT_EQ(find({inside_, fewer}), (Weights{0, 128, 0}));
    EXPECT_EQ(find({inside_, inside_}), (Weights{0, 0, 128})); // so much is no lamp
    EXPECT_EQ(find({inside_, fewer}, person), (Weights{0, 0, 128}));
    // At 127 the middle is no person, but the mask still says that there are people in the
    // picture. That lifts the limit on the area, and the darker exposure takes over.
    EXPECT_EQ(find({inside_, inside_}, nearly), (Weights{0, 128, 0}));
}

TEST_F(ExposureWeights, ClippedPlacesComeFromDarkerExposuresUnlessPeopleStandThere) {
    using Weights = std::array<int, 3>;
    for (const int brightest : {229, 230}) {
        // The planes share their pixels, so a new matrix is put in place; writing into the old one
        // would change gray and matched as well.
        exposures_[2].brightest = cv::Mat(kSide, kSide, CV_8UC1, cv::Scalar(brightest));
        // The reference loses its weight from 230 on; the darker two keep theirs.
        EXPECT_EQ(find({nothing_, nothing_}), (Weights{255, 128, brightest < 230 ? 128 : 0}));
        // Inside a portrait the reference is used alone, clipped or not.
        EXPECT_EQ(find({nothing_, nothing_}, inside_), (Weights{0, 0, 128}));
    }
    exposures_[2].brightest = exposures_[2].gray;
    // The weight of the reference falls by one for each full 64 of green above 2048: 4095 gives
    // 128 - 2047 / 64 = 128 - 31 = 97.
    const struct { int green, weight; } cases[] = {{2048, 128}, {2111, 128}, {2112, 127}, {4095, 97}};
    for (const auto& c : cases) EXPECT_EQ(find({nothing_, nothing_}, {}, c.green)[2], c.weight) << c.green;
}

// Noise of the same strength everywhere, and a lamp that the darker exposure shows elsewhere.
TEST(GhostArea, NoiseCountsOnlyWhenAllDifferencesDo) {
    std::vector<AlignedExposure> exposures(2);
    // The images are filled from the global generator, so its state is fixed to make the shares
    // repeatable.
    cv::theRNG().state = 5;
    for (AlignedExposure& exposure : exposures) {
        exposure.matched.create(200, 200, CV_8UC1);
        cv::randu(exposure.matched, 40, 120);
        exposure.covered = {0, 0, 200, 200};
    }
    exposures[0].ev = -2;
    // The lamp covers 1600 of 40000 pixels, or 4%, which fits below the 15% allowed once noise is
    // left out.
    exposures[1].matched(cv::Rect(60, 60, 40, 40)) = 255;
    for (const int demosaiced : {0, 1}) {
        effect_param tuning;
        tuning.down_scale = 2;
        // Two independent draws from 80 levels differ by more than 16 in about (1 - 16 / 80)² =
        // 64% of the drawn pixels, so counting plain differences must mark over half.
        tuning.ghost_base_thr = 16;
        tuning.lowlow_level = 0.03f;
        tuning.demosaic_mode = demosaiced;
        const GhostMasks calm = calc_ghost_area(exposures, tuning, 1),
                         all = calc_ghost_area(exposures, tuning, 1, Method::kPlain);
        EXPECT_LT(share_set(calm.ghosts), 0.15f);
        EXPECT_GT(share_set(all.ghosts), 0.5f);
        // The difference at the edges of highlights may exceed 100 only when the tuning sets
        // demosaic_mode.
        EXPECT_EQ(calm.hl_edge_diff > 100, demosaiced != 0);
    }
}

TEST(FaceLight, LiftsDarkFacesWithinLimits) {
    faceInfo faces;
    EXPECT_EQ(calc_face_adrcgain(cv::Mat(100, 100, CV_8UC1, cv::Scalar(50)), faces, {}).gain, 1);
    faces.face_cnt = 1;
    // Face boxes are in coordinates four times as fine as the image: 160 to 240 is the patch from
    // 40 to 60 that is painted below.
    faces.rects[0] = {160, 160, 240, 240};
    const struct {
        int face, around;
        double least, most;
    } cases[] = {{60, 110, 1.45, 1.5}, {60, 60, 1.34, 1.35}, {200, 60, 1, 1}};
    for (const auto& c : cases) {
        cv::Mat image(100, 100, CV_8UC1, cv::Scalar(c.around));
        image(cv::Rect(40, 40, 20, 20)) = cv::Scalar(c.face);
        const FaceLight light = calc_face_adrcgain(image, faces, {});
        EXPECT_GE(light.gain, c.least - 1e-4) << c.face;
        EXPECT_LE(light.gain, c.most + 1e-4) << c.face;
        // The luminance must be that of the face alone, untouched by what surrounds it.
        EXPECT_EQ(light.luminance, c.face);
    }
    // Boxes that are inverted or lie outside the frame change nothing and read nothing.
    for (const __tag_rect& box : {__tag_rect{4000, 4000, 5000, 5000}, __tag_rect{-900, -900, -100, -100}}) {
        faces.rects[0] = box;
        EXPECT_EQ(calc_face_adrcgain(cv::Mat(100, 100, CV_8UC1, cv::Scalar(50)), faces, {}).gain, 1);
    }
}

TEST(RedArea, MarksATailLightAndNothingElse) {
    for (const int light : {80, 255}) { // of the tail light: even in the darkest exposure red may clip
        SCOPED_TRACE(light);
        std::vector<cv::Mat> thumbs;
        // The same scene gets twice as bright from one thumbnail to the next. A light of 80 gives
        // red of 80, 160 and a clipped 255; a light of 255 is clipped in all three.
        for (const int level : {1, 2, 4}) {
            cv::Mat thumb(80, 100, CV_8UC3, cv::Scalar(10, 10, 10) * level);
            thumb(cv::Rect(20, 20, 16, 16)) = cv::Scalar(5, 5, std::min(light * level, 255)); // red
            // Even at level 4 this patch reaches only 248, so it does not clip and keeps its
            // slight tint.
            thumb(cv::Rect(60, 20, 16, 16)) = cv::Scalar(60, 60, 62) * level;                 // nearly gray
            thumb(cv::Rect(60, 50, 4, 4)) = cv::Scalar(5, 5, std::min(light * level, 255));   // red, but small
            thumbs.push_back(thumb);
        }
        const cv::Mat nothing_moved = cv::Mat::zeros(80, 100, CV_8UC1);
        const cv::Mat red = calc_red_area(thumbs, {0, 0, 100, 80}, nothing_moved);
        EXPECT_GT(red.at<std::uint8_t>(28, 28), 80);
        EXPECT_EQ(cv::countNonZero(red.colRange(50, 100)), 0);
        thumbs.pop_back();
        // Two thumbnails are not enough: without the third, even the large light is left unmarked.
        EXPECT_EQ(cv::countNonZero(calc_red_area(thumbs, {0, 0, 100, 80}, nothing_moved)), 0);
    }
}

TEST(BlueLights, AreCalmedInDarkerExposuresWhereTheTuningAsksForIt) {
    struct Case {
        int calm;
        int warm;
        bool changes[3]; // of the three exposures, the reference last
    };
    // The first setting calms both darker exposures, the second only the darkest, and with neither
    // set nothing changes.
    for (const Case& c : {Case{0, 0, {}}, {1, 0, {true, true, false}}, {0, 1, {true, false, false}}}) {
        cv::Mat samples[3];
        std::vector<_tag_RAWImage> frames;
        std::vector<AlignedExposure> exposures(3);
        for (int i = 0; i < 3; ++i) {
            samples[i].create(80, 80, CV_16UC1);
            for (int y = 0; y < 80; ++y)
                for (int x = 0; x < 80; ++x)
                    samples[i].at<std::uint16_t>(y, x) = y % 2 == 0 && x % 2 == 0 ? 3500
                                                         : y % 2 == x % 2         ? 14000
                                                                                  : 6500;
            // The frame refers to the matrix, which is why the changes can be read from samples
            // afterwards.
            frames.push_back(frame_of(samples[i]));
            exposures[static_cast<std::size_t>(i)].colours = cv::Mat(20, 20, CV_8UC3, cv::Scalar(240, 180, 120));
        }
        // All three exposures are drawn alike, so one copy serves to compare each of them.
        const cv::Mat before = samples[0].clone();
        effect_param tuning;
        tuning.hl_blue_enable = c.calm;
        tuning.raw_blend = static_cast<std::uint8_t>(c.warm);
        calm_blue_lights(frames, exposures, tuning);
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(cv::norm(samples[i], before, cv::NORM_INF) != 0, c.changes[i]) << c.calm << c.warm << i;
    }
}

// A bright cell loses the limits of four levels: 159 at threshold 1, each rounded down.
TEST(SoftCalming, TheThresholdRisesWithTheGain) {
    // The threshold of the mode does not simply multiply the loss: at gain 6 a factor of 1.75
    // takes 318 and not 278, at gain 100 it takes 960 and not 1118.
    const struct {
        float gain, mode_threshold;
        int lost;
    } cases[] = {{0.1f, 1, 64}, {6, 1, 159}, {100, 1, 639}, {6, 1.75f, 318}, {100, 1.75f, 960}};
    for (const auto& c : cases) {
        cv::Mat samples(144, 144, CV_16UC1, cv::Scalar(1000));
        // One sample stands 8000 above an even field, so the loss is seen without any structure
        // around it.
        samples.at<std::uint16_t>(72, 72) = 9000;
        _tag_RAWImage frame = frame_of(samples);
        frame.totalGain = c.gain;
        effect_param tuning;
        tuning.wavelet_threshold = c.mode_threshold;
        calm_softly(frame, tuning);
        EXPECT_EQ(samples.at<std::uint16_t>(72, 72), 9000 - c.lost) << c.gain;
    }
}

TEST(PurpleFringe, AmountsByModeGainAndLight) {
    EXPECT_EQ(purple_amounts(2306, 100, 470), (PurpleAmounts{22, 15, 15}));
    // The same mode takes nothing at a gain of 95, though it does at 100.
    EXPECT_EQ(purple_amounts(2306, 95, 470), PurpleAmounts());
    EXPECT_EQ(purple_amounts(5384, 1, 480), (PurpleAmounts{17, 11, 15}));
    EXPECT_EQ(purple_amounts(1844, 128, 600), (PurpleAmounts{6, 5, 5}));
    EXPECT_EQ(purple_amounts(544, 500, 480), PurpleAmounts());
}

TEST(PurpleFringe, TakesMoreInTheCornersAndKeepsColoursApart) {
    cv::Mat samples(260, 340, CV_16UC1, cv::Scalar(1000));
    _tag_RAWImage frame = frame_of(samples);
    frame.totalGain = 100;
    frame.luxIndex = 470;
    frame.bayer = ZBP_GRBG;
    reduce_purple_param(frame, purple_amounts(2306, frame.totalGain, static_cast<int>(frame.luxIndex)));
    const auto at = [&](int x, int y) { return samples.at<std::uint16_t>(y, x); };
    // In this order red lies at odd columns of even rows and blue at even columns of odd rows. The
    // corner multiplies the amounts by 2.46: 22 gives 54.1 and 15 gives 36.9, each rounded.
    EXPECT_EQ(at(339, 0), 1000 - 54); // red, amount 22 x 2.46
    EXPECT_EQ(at(338, 0), 1000 - 37); // green, amount 15 x 2.46
    // Beside the centre at (170, 130) the factor is close to 1, so about the bare amounts are
    // taken.
    EXPECT_NEAR(at(171, 130), 1000 - 23, 1);
    EXPECT_NEAR(at(170, 131), 1000 - 16, 1); // blue
}

TEST(PurpleFringe, RaisesGreensInsideTheMaskOnly) {
    // Just 3 below white, so that an increase of 30 has to stop at 16383.
    cv::Mat samples(256, 512, CV_16UC1, cv::Scalar(16380));
    const cv::Mat before = samples.clone();
    reduce_purple_mask(samples, cv::Mat::zeros(64, 128, CV_8UC1), ZBP_RGGB, 30);
    EXPECT_EQ(cv::norm(samples, before, cv::NORM_INF), 0);
    // The mask has a quarter of the width and height: its 20 columns stand for the first 80 of the
    // samples.
    reduce_purple_mask(samples, mask_with({128, 64}, {{0, 0, 20, 64}}), ZBP_RGGB, 30);
    // Row 0, column 1 is a green. The two samples checked next are red and blue, which must stay
    // as they are.
    EXPECT_EQ(samples.at<std::uint16_t>(0, 1), 16383);
    EXPECT_EQ(samples.at<std::uint16_t>(0, 0), 16380);
    EXPECT_EQ(samples.at<std::uint16_t>(1, 1), 16380);
    // The comparison begins at column 256, far from the end of the mask at 80.
    EXPECT_EQ(cv::norm(samples.colRange(256, 512), before.colRange(256, 512), cv::NORM_INF), 0);
}

} // namespace nyxe
