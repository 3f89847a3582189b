/*
 * Tests MF_Impl on simulated bursts, and the neighbour sweep by itself on a tiny motion field.
 * merge() takes a finished capture, builds the gain map from its lens shading, runs MF_Impl and
 * scores the outcome within the area that valid_rect gives after the run. The tests vary scene,
 * noise and shake and set bounds for that score, or look at the result code alone.
 */
#include "burst/mf_impl.h"

#include <gtest/gtest.h>

#include "burst/neighbour_sweep.h"
#include "raw/lens_shading.h"
#include "simulator/capture.h"
#include "simulator/measure.h"

namespace nyxe {

namespace {

struct Merged {
    int result;
    sim::PictureScore score;
};

Merged merge(const sim::SimulatedCapture& capture, float csvar = 2.25f, std::function<bool()> cancelled = {}) {
    // The merged picture replaces the samples of the first frame, so the merge works on one copy
    // while the other keeps that frame as it was, for comparison.
    sim::SimulatedCapture work = capture;
    sim::SimulatedCapture untouched = capture;
    std::vector<_tag_RAWImage> frames = work.records();
    cv::Mat gain_map(work.height, work.width, CV_16UC1);
    lsc_resize(work.lens_shading(), gain_map, frames[0].bayer, frames[0].awb_gain);
    MF_Impl merge(frames, static_cast<int>(frames.size()), gain_map, {csvar, 32, std::move(cancelled)});
    const int result = merge.run();
    const __tag_rect area = merge.valid_rect();
    return {result, sim::score({frames[0].view(), 0}, sim::picture(untouched.records()[0]), capture.truth(0), &area)};
}

sim::Scene dark_street(int width, int height) { return sim::street_scene(width, height).dimmed(0.125f); }

} // namespace

TEST(NeighbourSweep, TriesThoseThatCameBefore) {
    burst::MotionField motion; // of 2 x 3 cells, each with its own
    for (int i = 0; i < 6; ++i) motion.push_back({i, 0});
    const auto tried = [&](int cell, int step, bool rows_join) {
        std::vector<int> cells;
        burst::sweep_neighbours(2, 3, step, motion, rows_join, [&](int row, int col, burst::Offset candidate) {
            // Each cell's offset holds the cell's own index, so a candidate names the cell it was
            // taken from.
            if (3 * row + col == cell) cells.push_back(candidate.x);
        });
        return cells;
    };
    // Cell 4 is the middle of the second row: it gets the three cells above, 0 to 2, then 3 on its
    // left. A step of -1 mirrors this. Cell 3 has no left neighbour, and only when the rows join
    // does it also get 2, the end of the row above.
    EXPECT_EQ(tried(4, 1, false), (std::vector{0, 1, 2, 3}));
    EXPECT_EQ(tried(1, -1, true), (std::vector{5, 4, 3, 2}));
    EXPECT_EQ(tried(3, 1, false), (std::vector{0, 1}));
    EXPECT_EQ(tried(3, 1, true), (std::vector{0, 1, 2}));
}

TEST(MfImpl, HandHeldBurstLosesNoiseAndKeepsDetail) {
    const sim::Scene scene = dark_street(1024, 768);
    for (const int bayer : {ZBP_RGGB, ZBP_GRBG, ZBP_GBRG, ZBP_BGGR}) {
        for (const float noise : {0.5f, 1.0f, 2.0f}) {
            // The other Bayer orders run at normal noise only, which makes six bursts instead of
            // twelve.
            if (noise != 1.0f && bayer != ZBP_RGGB) continue;
            sim::CaptureSettings settings = sim::burst(6);
            settings.bayer = bayer;
            settings.noise = noise;
            const auto [result, score] = merge(sim::simulate(scene, settings));
            SCOPED_TRACE(testing::Message() << "bayer " << bayer << " noise " << noise);
            EXPECT_EQ(result, KEL_NYXE_OK);
            EXPECT_GT(score.gain, 6.3);
            EXPECT_GT(score.dark_gain, 7.0);
            EXPECT_GT(score.detail, noise > 1.0f ? 0.75 : 0.8);
            EXPECT_LT(score.worse, 0.001);
        }
    }
}

TEST(MfImpl, WhatMovesStaysAsTheFirstFrameShowsIt) {
    sim::Scene scene = dark_street(1000, 760); // a strip at the edges belongs to no whole block
    scene.movers = {sim::walking_figure(scene), sim::moving_lamp(scene)};
    const auto [result, score] = merge(sim::simulate(scene, sim::burst(4)));
    EXPECT_EQ(result, KEL_NYXE_OK);
    EXPECT_LT(score.worse, 0.005);
    EXPECT_GT(score.gain, 4.5);
}

// In the dark, patches alone find too little to hold on to; the camera's own movement keeps them together.
TEST(MfImpl, VeryDarkBurstWithALargeShiftStaysSharp) {
    sim::CaptureSettings settings = sim::burst(6);
    settings.sensor_gain = 64;
    settings.shake = 40;
    const auto [result, score] = merge(sim::simulate(dark_street(1536, 1152), settings));
    EXPECT_EQ(result, KEL_NYXE_OK);
    EXPECT_GT(score.gain, 10);
    EXPECT_GT(score.detail, 0.71);
}

TEST(MfImpl, RefusesWhatItCannotMergeAndStopsWhenAsked) {
    const sim::SimulatedCapture capture = sim::simulate(dark_street(640, 528), sim::burst(2));
    int polls = 0;
    // A fifth poll would be answered with yes, so success here means that a whole run polls no
    // more than four times. The loop below then says yes at each of the four in turn, and the run
    // must end without polling again.
    EXPECT_EQ(merge(capture, 2.25f, [&] { return ++polls > 4; }).result, KEL_NYXE_OK);
    for (int last = 1; last <= 4; ++last) {
        polls = 0;
        EXPECT_EQ(merge(capture, 2.25f, [&] { return ++polls == last; }).result, KEL_NYXE_ERR_CANCELLED);
        EXPECT_EQ(polls, last);
    }
    sim::SimulatedCapture work = capture;
    std::vector<_tag_RAWImage> frames = work.records();
    const cv::Mat gains(528, 640, CV_16UC1, cv::Scalar(1024));
    // A frame two rows shorter than the other is refused, and so is an empty list for which the
    // count still says 2.
    frames[1].height -= 2;
    EXPECT_EQ(MF_Impl(frames, 2, gains, {}).run(), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(MF_Impl({}, 2, gains, {}).run(), KEL_NYXE_ERR_INVALID_PARAM);
}

} // namespace nyxe
