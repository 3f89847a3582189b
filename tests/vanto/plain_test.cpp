// The plain merge of whole bursts.
#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

#include "ostrel/ostrel_test.h"
#include "simulator/lights.h"
#include "vanto/burst.h"

namespace nyxe {

namespace {

// Runs the plain merge on whole simulated bursts and judges the samples against the true picture
// or against those of another run. run_plain sends a capture through run_vanto with the method
// fixed, so that a test varies only the parameters and whether the frames come together or one by
// one. Scores are taken with the same capture that was merged, so one that is altered in between
// changes what the next run and score see.
VantoResult run_plain(tools::Capture& capture, const BurstRunParams& params = {},
                      VantoWorkMode mode = VantoWorkMode::kAllFramesReady) {
    return run_vanto(capture, params, {}, mode, Method::kPlain);
}

} // namespace

TEST(PlainVanto, TakesNoiseAwayAndLeavesWhatMoves) {
    sim::Scene scene = sim::street_scene(1024, 768);
    // The copy has to be made before the figure is added, or both scenes would have something
    // moving.
    const sim::Scene empty = scene;
    scene.movers = {sim::walking_figure(scene)};
    for (const Light& light : {kDark, kBright})
        for (const sim::Scene& s : {empty, scene}) {
            sim::SimulatedCapture capture = hold_burst(s, light);
            const VantoResult run = run_plain(capture);
            ASSERT_EQ(run.result, KEL_NYXE_OK);
            const sim::PictureScore score = score_of(run, capture);
            EXPECT_GT(score.gain, 6.2) << light.sensor_gain; // six frames could give 7.8 dB
            EXPECT_GT(score.detail, 0.85) << light.sensor_gain;
            EXPECT_LT(score.worse, 0.005) << light.sensor_gain;
        }
}

TEST(PlainVanto, EverySizeIsMergedToItsEdges) {
    const sim::Scene scene = sim::street_scene(728, 728);
    // Each size fits in the 728 x 728 scene, as only width and height are changed below and not
    // the light. The last two have odd numbers of cells, 301 x 363 and 321 x 199.
    const cv::Size sizes[] = {{520, 616}, {728, 504}, {602, 726}, {642, 398}};
    for (int i = 0; i < std::ssize(sizes); ++i) {
        sim::Scene part = scene;
        part.width = sizes[i].width;
        part.height = sizes[i].height;
        sim::CaptureSettings settings = sim::burst(3);
        settings.bayer = i;
        settings.depth = 10 + 2 * (i % 3);
        settings.padding = i;
        sim::SimulatedCapture capture = sim::simulate(part, settings);
        const VantoResult run = run_plain(capture);
        ASSERT_EQ(run.result, KEL_NYXE_OK);
        const sim::PictureScore score = score_of(run, capture);
        EXPECT_GT(score.gain, 3.2) << part.width;
        EXPECT_LT(score.worse, 0.01) << part.width;
    }
}

TEST(PlainVanto, TheMiddleMayHaveAThreadOfItsOwn) {
    tools::Capture capture = hold_burst(sim::street_scene(640, 528), kDark, 1, 3);
    const VantoResult usual = run_plain(capture);
    BurstRunParams params;
    params.centralRegion = true;
    EXPECT_EQ(run_plain(capture, params).samples, usual.samples);
    int failures = 0;
    const long blocks = platform::live_memory_blocks();
    // Each round lets a later allocation fail, and the run has to return an error and give back
    // all it took. A fault that is still pending means the run needed fewer than n allocations, so
    // every place has been tried and the loop can end.
    for (int n = 1;; ++n) {
        platform::memory_fault().arm(n);
        const int result = run_plain(capture, params).result;
        if (platform::memory_fault().pending()) break;
        EXPECT_TRUE(result == KEL_NYXE_ERR_NO_MEMORY || result == kCentralRegionFailed) << result;
        failures += result == kCentralRegionFailed;
        EXPECT_EQ(platform::live_memory_blocks(), blocks);
    }
    // The last fault was not used up. Left armed, it would strike whatever allocates next.
    platform::memory_fault().arm(0);
    EXPECT_GT(failures, 5);
}

TEST(PlainVanto, OnlyNoisyFramesMayDifferFreely) {
    BurstRunParams strict, lenient;
    lenient.DiffTor = 20;
    for (const float gain : {4.0f, 8.0f}) {
        tools::Capture capture = hold_burst(sim::street_scene(640, 528), {0.25f, gain}, 1, 3);
        const bool same = run_plain(capture, strict).samples == run_plain(capture, lenient).samples;
        // At a gain of 4 a tolerance of 20 must change no sample, and at 8 it must change some.
        // The 6 merely parts the two cases.
        EXPECT_EQ(same, gain < 6) << gain;
    }
}

// What few frames support takes its calm from around it.
TEST(PlainVanto, StricterSupportLeavesLessNoise) {
    sim::SimulatedCapture capture = hold_burst(sim::street_scene(640, 528), kBright, 1, 4);
    BurstRunParams params;
    params.gainLevel = 1;
    const double gain = score_of(run_plain(capture, params), capture).gain;
    // Nothing but distanceScale differs between the two runs, so the half decibel is its doing.
    params.distanceScale = 1.5f;
    EXPECT_GT(score_of(run_plain(capture, params), capture).gain, gain + 0.5);
}

TEST(PlainVanto, FramesMayComeOneByOne) {
    sim::SimulatedCapture capture = hold_burst(sim::street_scene(640, 528), kDark, 1, 4);
    BurstRunParams params;
    params.DiffTor = 10; // what the gain of 16 excuses
    const VantoResult usual = run_plain(capture, params);
    const VantoResult late = run_plain(capture, params, VantoWorkMode::kOneByOne);
    ASSERT_EQ(late.result, KEL_NYXE_OK);
    EXPECT_NE(late.samples, usual.samples); // sharper frames count more
    double apart = 0;
    for (std::size_t i = 0; i < late.samples.size(); ++i) apart += std::abs(late.samples[i] - usual.samples[i]);
    EXPECT_LT(apart / static_cast<double>(late.samples.size()), 1);
    EXPECT_GT(score_of(late, capture).gain, 5);

    for (int i = 1; i < 4; ++i) {
        const OvlxImage frame = capture.descriptor(i);
        // This Mat lies on the capture's own memory, so the blur changes the frames that both runs
        // below read, and it has to come after the comparisons above. Frame 0 is left out and
        // stays sharp.
        cv::Mat samples(capture.height, capture.width, CV_16UC1, frame.planes[0],
                        static_cast<std::size_t>(frame.pitches[0]));
        // Five weights of 0.2, two samples apart, add up to 1 and skip the other colours between
        // them.
        const cv::Matx<float, 1, 9> same_colour(0.2f, 0, 0.2f, 0, 0.2f, 0, 0.2f, 0, 0.2f);
        cv::sepFilter2D(samples, samples, -1, same_colour, same_colour);
    }
    params.DiffTor = 20;
    const auto detail = [&](VantoWorkMode mode) { return score_of(run_plain(capture, params, mode), capture).detail; };
    EXPECT_GT(detail(VantoWorkMode::kOneByOne), detail(VantoWorkMode::kAllFramesReady) + 0.055);
}

TEST(Vanto, TheLastFrameMayOnlyLightAFinishedPicture) {
    tools::Capture capture = hold_burst(sim::street_scene(640, 528), kDark, 1, 3);
    tools::Capture without = capture;
    without.frames.pop_back();
    std::vector<std::uint8_t> planes[3]; // NV12 pictures, the last of them brighter
    std::vector<OvlxImage> images;
    for (const int level : {60, 90, 60}) {
        std::vector<std::uint8_t>& plane = planes[images.size()];
        // The 128 x 192 bytes are 128 rows of brightness and 64 rows of colour, where 128 is
        // neutral grey.
        plane.assign(128 * 192, 128);
        std::fill_n(plane.begin(), 128 * 128, static_cast<std::uint8_t>(level));
        images.push_back({0x801, 128, 128, {plane.data(), plane.data() + 128 * 128}, {128, 128}});
    }
    BurstRunParams params;
    params.fusionImages = {images[0], images[1], images[2]};
    for (const Method method : {Method::kBest, Method::kPlain}) {
        // The run writes its picture into the third image, so without this the second method would
        // start from one that is already lit.
        std::fill_n(planes[2].begin(), 128 * 128, std::uint8_t{60});
        const VantoResult run = run_vanto(capture, params, {}, VantoWorkMode::kAllFramesReady, method);
        EXPECT_EQ(run.result, KEL_NYXE_OK);
        EXPECT_GT(planes[2][64 * 128 + 64], 60);
        if (method == Method::kPlain) {
            // The last frame must have no part in the merge: a burst that lacks it gives the very
            // same samples.
            EXPECT_EQ(run.samples, run_plain(without).samples);
        }
        tools::Capture single = capture;
        single.frames.resize(1);
        EXPECT_EQ(run_vanto(single, params, {}, VantoWorkMode::kAllFramesReady, method).result,
                  KEL_NYXE_ERR_INVALID_PARAM);
    }
}

} // namespace nyxe
