// The pieces that ghost masks, exposure weights and colour corrections are made of.
#include <cmath>

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "base/guided_filter.h"
#include "base/mat.h"
#include "nyxa/deghost/face_light.h"
#include "nyxa/deghost/ghost_area.h"
#include "nyxa/deghost/hidden_lights.h"
#include "nyxa/deghost/highlight_weights.h"
#include "nyxa/deghost/masks.h"
#include "nyxa/deghost/red_area.h"
#include "nyxa/deghost/swaying_lights.h"
#include "nyxa/deghost/windows.h"
#include "nyxa/denoise/blue_lights.h"
#include "nyxa/denoise/purple_fringe.h"
#include "nyxa/tuning/mode_choices.h"
#include "raw/frame_of.h"

namespace nyxe {

namespace {

constexpr int kWhite = (1 << 14) - 1;

cv::Mat mask_with(cv::Size size, std::initializer_list<cv::Rect> boxes) {
    cv::Mat mask = cv::Mat::zeros(size, CV_8UC1);
    for (const cv::Rect& box : boxes) mask(box) = cv::Scalar(255);
    return mask;
}

} // namespace

TEST(Masks, GrowAndShrinkByCrosses) {
    cv::Mat mask = mask_with({20, 20}, {{10, 10, 1, 1}});
    dilate_mask_cross(mask, 2);
    EXPECT_EQ(cv::countNonZero(mask), 13);
    erode_mask_cross(mask, 2);
    EXPECT_EQ(cv::countNonZero(mask), 1);

    cv::Mat full = mask_with({20, 20}, {{0, 0, 20, 20}});
    erode_mask_cross(full, 3); // what lies outside does not eat into the border
    EXPECT_EQ(cv::countNonZero(full), 400);
}

TEST(Masks, RegionsAreKeptOrFilledByTheirArea) {
    cv::Mat mask = mask_with({40, 40}, {{2, 2, 5, 3}, {10, 10, 4, 4}, {30, 30, 3, 3}, {33, 33, 3, 3}});
    remove_small_regions(mask, 16); // 15 pixels go; two boxes that touch at a corner are one region of 18
    EXPECT_EQ(cv::countNonZero(mask), 16 + 18);

    cv::Mat ring = mask_with({40, 40}, {{10, 10, 12, 12}});
    ring(cv::Rect(14, 14, 3, 3)) = cv::Scalar(0);
    fill_small_holes(ring, 8);
    EXPECT_EQ(cv::countNonZero(ring), 135);
    fill_small_holes(ring, 9);
    EXPECT_EQ(cv::countNonZero(ring), 144);
}

TEST(Masks, OnlyTouchedAndOnlyBrightRegionsAreChosen) {
    const cv::Mat candidates = mask_with({60, 60}, {{0, 0, 10, 10}, {30, 30, 10, 10}});
    const cv::Mat seeds = mask_with({60, 60}, {{5, 5, 10, 10}, {35, 35, 4, 4}});
    EXPECT_EQ(cv::countNonZero(overlapping_regions(candidates, seeds, 64)), 100);
    EXPECT_EQ(cv::countNonZero(overlapping_regions(candidates, seeds, 0)), 200);

    cv::Mat luma(60, 60, CV_8UC1, cv::Scalar(100));
    luma(cv::Rect(0, 0, 4, 3)) = cv::Scalar(255);    // 12 bright pixels are too few
    luma(cv::Rect(30, 30, 13, 1)) = cv::Scalar(255); // 10 of these 13 lie in the region
    luma(cv::Rect(30, 31, 3, 1)) = cv::Scalar(255);
    const cv::Mat bright = select_bright_regions(candidates, luma, 240, 0.05f);
    EXPECT_EQ(cv::countNonZero(bright), 100);
    EXPECT_EQ(cv::countNonZero(bright(cv::Rect(30, 30, 10, 10))), 100);
}

// A bright window in the dark, in two exposures of which the first is darker.
std::vector<AlignedExposure> with_window(const cv::Rect& window, float darker) {
    std::vector<AlignedExposure> exposures(2);
    for (AlignedExposure& exposure : exposures) {
        exposure.matched = cv::Mat(384, 512, CV_8UC1, cv::Scalar(20));
        exposure.matched(window) = 255;
        exposure.dimmest = exposure.matched.clone();
        exposure.covered = {0, 0, 512, 384};
    }
    exposures[0].ev = darker;
    return exposures;
}

cv::Mat ghosts_of(const std::vector<AlignedExposure>& exposures) {
    effect_param tuning;
    tuning.down_scale = 2;
    return calc_ghost_area(exposures, tuning, 16).ghosts;
}

// At high gain some places of a window seem dark in a darker exposure.
TEST(Windows, AreNotUncoveredFromNoise) {
    const cv::Rect window(100, 40, 200, 200);
    std::vector<AlignedExposure> exposures = with_window(window, -2);
    for (AlignedExposure& exposure : exposures) exposure.gray = exposure.brightest = exposure.matched.clone();
    cv::Mat dark(exposures[0].dimmest.size(), CV_8UC1);
    cv::randu(dark, 0, 100);
    exposures[0].dimmest.setTo(20, dark < 1);
    cv::Mat frame(384 * kThumbnailScale, 512 * kThumbnailScale, CV_16UC1);
    cv::randu(frame, 4000, 8000);
    std::vector<cv::Mat> darker = {frame.clone()};
    cv::Mat reference(frame.size(), CV_16UC1, cv::Scalar(kWhite));
    cv::Mat ghosts = cv::Mat::zeros(384, 512, CV_8UC1);
    uncover_windows(darker, exposures, frame_of(reference), ghosts);
    EXPECT_EQ(cv::norm(darker[0], frame, cv::NORM_INF), 0);
}

// Someone stood before a window and its bar. Neither his outline is left nor a gap in the bar.
TEST(Windows, ShowNothingOfWhoHidThem) {
    const cv::Rect window(100, 40, 200, 200), bar(100, 130, 200, 6), passer(180, 80, 40, 100);
    const auto in_frame = [](const cv::Rect& rect) {
        return cv::Rect(rect.tl() * kThumbnailScale, rect.br() * kThumbnailScale);
    };
    std::vector<AlignedExposure> exposures = with_window(window, -2);
    cv::Mat reference(384 * kThumbnailScale, 512 * kThumbnailScale, CV_16UC1, cv::Scalar(400)), truth;
    reference(in_frame(window)) = kWhite;
    reference(in_frame(bar)) = 2000;
    reference.convertTo(truth, CV_16U, 0.25);
    for (int x = 4 * window.x; x < 4 * window.br().x; ++x) // an evening sky
        truth.col(x).setTo(4000 + 5 * x, reference.col(x) == kWhite);
    for (AlignedExposure& exposure : exposures) {
        exposure.dimmest(bar) = 90;
        exposure.gray = exposure.brightest = exposure.dimmest.clone();
    }
    exposures[0].dimmest(passer) = 20;
    std::vector<cv::Mat> darker = {truth.clone()};
    darker[0](in_frame(passer)) = 100;
    cv::Mat ghosts = cv::Mat::zeros(384, 512, CV_8UC1);
    uncover_windows(darker, exposures, frame_of(reference), ghosts);
    EXPECT_LT(cv::norm(darker[0], truth, cv::NORM_INF), 200); // of 6000 to 10000
}

// Lamps, and neon tubes, which clip in red alone. Of one that someone hides nothing is known: it stays a ghost.
TEST(SwayingLights, ComeBackToWhereTheReferenceShowsThem) {
    const auto with_lamps = [](std::initializer_list<cv::Point> places, int light) {
        cv::Mat frame(480, 640, CV_16UC1, cv::Scalar(light / 64));
        for (const cv::Point& place : places) cv::circle(frame, place, 18, light, cv::FILLED);
        cv::GaussianBlur(frame, frame, {5, 5}, 0);
        return frame;
    };
    const cv::Point swaying(150, 120), still(400, 120), hidden(150, 350);
    const cv::Rect lamp(swaying - cv::Point(22, 22), cv::Size(44, 44));
    for (const float other_colours : {1.0f, 0.3f}) {
        cv::Mat wanted = with_lamps({swaying, still, hidden}, kWhite / 2);
        std::vector<cv::Mat> darker = {with_lamps({swaying + cv::Point(7, -4), still}, kWhite / 2)};
        for (cv::Mat& frame : {std::ref(wanted), std::ref(darker[0])})
            for (int y = 0; y < frame.rows; ++y)
                for (int x = 0; x < frame.cols; ++x)
                    if (x % 2 + y % 2 > 0)
                        frame.at<std::uint16_t>(y, x) =
                            static_cast<std::uint16_t>(other_colours * frame.at<std::uint16_t>(y, x));
        const cv::Mat before = darker[0].clone();
        cv::Mat bright = cv::min(4 * wanted, kWhite);
        std::vector<AlignedExposure> exposures(2);
        exposures[0].ev = -2;
        cv::resize(with_lamps({swaying, still, hidden}, kWhite), exposures[1].brightest,
                   bright.size() / kThumbnailScale, 0, 0, cv::INTER_AREA);
        exposures[1].brightest.convertTo(exposures[1].brightest, CV_8U, 255.0 / kWhite);

        cv::Mat ghosts(bright.size() / kThumbnailScale, CV_8UC1, cv::Scalar(255));
        settle_swaying_lights(darker, exposures, frame_of(bright), ghosts);

        EXPECT_GT(cv::norm(before(lamp), wanted(lamp), cv::NORM_L1),
                  3 * cv::norm(darker[0](lamp), wanted(lamp), cv::NORM_L1));
        const cv::Rect others(300, 0, 340, 480);
        EXPECT_EQ(cv::norm(before(others), darker[0](others), cv::NORM_INF), 0);
        EXPECT_EQ(ghosts.at<std::uint8_t>(swaying / kThumbnailScale), 0);
        EXPECT_EQ(ghosts.at<std::uint8_t>(hidden / kThumbnailScale), 255);
    }
}

// A long neon tube of which only one end shows.
TEST(HiddenLights, SpreadAlongNarrowAreas) {
    for (const cv::Size size : {cv::Size(200, 6), cv::Size(6, 200)}) {
        cv::Mat known = cv::Mat::zeros(size, CV_32FC1);
        known(cv::Rect(0, 0, std::min(size.width, 20), std::min(size.height, 20))) = 1;
        const cv::Mat light = spread_light(3 * known, known);
        EXPECT_NEAR(light.at<float>(size.height - 1, size.width - 1), 3, 0.01) << size;
    }
}

// A red sign, which clips in one colour alone.
TEST(HiddenLights, AreCompletedFromWhatShows) {
    const cv::Rect sign(10, 10, 40, 20), passer(30, 0, 12, 40);
    const cv::Scalar dark(0.05, 0.05, 0.05, 0.05), red(3, 0.4, 0.4, 0.8);
    cv::Mat reference(40, 60, CV_32FC4, dark), own(reference.size(), CV_8UC1, cv::Scalar(255));
    reference(sign) = cv::Scalar(1, 0.4, 0.4, 0.8);
    cv::Mat whole(reference.size(), CV_32FC4, dark);
    whole(sign) = red;

    cv::Mat hidden = whole.clone();
    hidden(passer) = dark;
    EXPECT_TRUE(complete_light(reference, own, hidden));
    EXPECT_LT(cv::norm(hidden(sign), whole(sign), cv::NORM_INF), 0.1);

    cv::Mat gone(reference.size(), CV_32FC4, dark); // it has moved away: nothing tells how bright it is
    EXPECT_FALSE(complete_light(reference, own, gone));
    EXPECT_LT(cv::norm(gone(sign), cv::Mat(sign.size(), CV_32FC4, dark), cv::NORM_INF), 0.01);

    cv::Mat window(reference.size(), CV_32FC4, cv::Scalar::all(5)); // the red thing is somebody before it
    EXPECT_FALSE(complete_light(reference, own, window));
}

// A lamp that clips even in the darker exposure, where somebody hides half of it. On its edge only green clips in the
// brighter one.
TEST(HiddenLights, WhiteLampsStayWhite) {
    constexpr float kDarkerWhite = 4;
    const cv::Rect lamp(10, 10, 30, 20), passer(25, 0, 20, 40);
    const cv::Scalar dark(0.05, 0.05, 0.05, 0.05), edge(0.6, 1, 1, 0.7);
    cv::Mat reference(40, 60, CV_32FC4, dark), own = cv::Mat::zeros(reference.size(), CV_8UC1);
    cv::Mat darker(reference.size(), CV_32FC4, dark);
    own(lamp) = 255;
    reference(lamp) = edge;
    reference(lamp - cv::Size(4, 4) + cv::Point(2, 2)) = cv::Scalar::all(1);
    darker(lamp) = cv::Scalar::all(kDarkerWhite);
    darker(passer) = dark;
    complete_light(reference, own, darker);
    for (int y = lamp.y; y < lamp.br().y; ++y)
        EXPECT_GE(darker.at<cv::Vec4f>(y, lamp.br().x - 1)[1], 1) << y; // less green would be pink
}

TEST(GuidedCoefficients, KeepFlatAreasAndFollowEdges) {
    const cv::Mat flat(40, 40, CV_8UC1, cv::Scalar(90));
    const GuidedModel even = fit_guided_model(flat, cv::Mat(40, 40, CV_8UC1, cv::Scalar(64)), 8, 1);
    EXPECT_NEAR(cv::norm(even.a, cv::NORM_INF), 0, 1e-3);
    EXPECT_NEAR(cv::norm(even.b, cv::Mat(40, 40, CV_32FC1, cv::Scalar(64)), cv::NORM_INF), 0, 1e-2);

    cv::Mat edge(40, 40, CV_8UC1, cv::Scalar(20));
    edge.colRange(20, 40) = cv::Scalar(220);
    const GuidedModel steep = fit_guided_model(edge, edge, 8, 1);
    EXPECT_GT(steep.a.at<float>(20, 20), 0.9f);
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
            EXPECT_EQ(greens.at<std::uint16_t>(1, 1), bits == 10 ? 4092 : 4095) << bits << " bits, order " << bayer;
        }
}

TEST(FaceLight, LiftsDarkFacesWithinLimits) {
    faceInfo faces;
    EXPECT_EQ(calc_face_adrcgain(cv::Mat(100, 100, CV_8UC1, cv::Scalar(50)), faces, {}).gain, 1);
    faces.face_cnt = 1;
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
        for (const int level : {1, 2, 4}) {
            cv::Mat thumb(80, 100, CV_8UC3, cv::Scalar(10, 10, 10) * level);
            thumb(cv::Rect(20, 20, 16, 16)) = cv::Scalar(5, 5, std::min(light * level, 255)); // red
            thumb(cv::Rect(60, 20, 16, 16)) = cv::Scalar(60, 60, 62) * level;                 // nearly gray
            thumb(cv::Rect(60, 50, 4, 4)) = cv::Scalar(5, 5, std::min(light * level, 255));   // red, but small
            thumbs.push_back(thumb);
        }
        const cv::Mat nothing_moved = cv::Mat::zeros(80, 100, CV_8UC1);
        const cv::Mat red = calc_red_area(thumbs, {0, 0, 100, 80}, nothing_moved);
        EXPECT_GT(red.at<std::uint8_t>(28, 28), 80);
        EXPECT_EQ(cv::countNonZero(red.colRange(50, 100)), 0);
        thumbs.pop_back();
        EXPECT_EQ(cv::countNonZero(calc_red_area(thumbs, {0, 0, 100, 80}, nothing_moved)), 0);
    }
}

TEST(BlueLights, AreCalmedInDarkerExposuresWhereTheTuningAsksForIt) {
    struct Case {
        int calm;
        int warm;
        bool changes[3]; // of the three exposures, the reference last
    };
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
            frames.push_back(frame_of(samples[i]));
            exposures[static_cast<std::size_t>(i)].colours = cv::Mat(20, 20, CV_8UC3, cv::Scalar(240, 180, 120));
        }
        const cv::Mat before = samples[0].clone();
        effect_param tuning;
        tuning.hl_blue_enable = c.calm;
        tuning.raw_blend = static_cast<std::uint8_t>(c.warm);
        calm_blue_lights(frames, exposures, tuning);
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(cv::norm(samples[i], before, cv::NORM_INF) != 0, c.changes[i]) << c.calm << c.warm << i;
    }
}

TEST(PurpleFringe, AmountsByModeGainAndLight) {
    EXPECT_EQ(purple_amounts(2306, 100, 470), (PurpleAmounts{22, 15, 15}));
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
    EXPECT_EQ(at(339, 0), 1000 - 54); // red, amount 22 x 2.46
    EXPECT_EQ(at(338, 0), 1000 - 37); // green, amount 15 x 2.46
    EXPECT_NEAR(at(171, 130), 1000 - 23, 1);
    EXPECT_NEAR(at(170, 131), 1000 - 16, 1); // blue
}

TEST(PurpleFringe, RaisesGreensInsideTheMaskOnly) {
    cv::Mat samples(256, 512, CV_16UC1, cv::Scalar(16380));
    const cv::Mat before = samples.clone();
    reduce_purple_mask(samples, cv::Mat::zeros(64, 128, CV_8UC1), ZBP_RGGB, 30);
    EXPECT_EQ(cv::norm(samples, before, cv::NORM_INF), 0);
    reduce_purple_mask(samples, mask_with({128, 64}, {{0, 0, 20, 64}}), ZBP_RGGB, 30);
    EXPECT_EQ(samples.at<std::uint16_t>(0, 1), 16383);
    EXPECT_EQ(samples.at<std::uint16_t>(0, 0), 16380);
    EXPECT_EQ(samples.at<std::uint16_t>(1, 1), 16380);
    EXPECT_EQ(cv::norm(samples.colRange(256, 512), before.colRange(256, 512), cv::NORM_INF), 0);
}

} // namespace nyxe
