// What VANTO makes of simulated bursts, judged against the truth.
#include <chrono>
#include <cmath>
#include <thread>

#include <gtest/gtest.h>

#include "api/heap_fault.h"
#include "ostrel/ostrel_test.h"
#include "vanto/alignment.h"
#include "vanto/burst.h"

namespace nyxe {

namespace {

testing::Message describe(const sim::PictureScore& score) {
    return testing::Message() << score.gain << " dB, dark " << score.dark_gain << " dB, worse " << score.worse
                              << ", detail " << score.detail;
}

} // namespace

// Perfect alignment and a plain average would gain 7.8 dB.
TEST(Vanto, HandHeldBurstLosesNoiseAndKeepsDetail) {
    const struct {
        const char* name;
        sim::Scene scene;
        Light light;
        double gain, detail;
    } cases[] = {
        {"dark street", sim::street_scene(1280, 960), kDark, 9.2, 0.93},
        {"bright street", sim::street_scene(1280, 960), kBright, 7.8, 0.95},
        {"dark room", sim::room_scene(1024, 768), kDark, 9.2, 0.92},
        {"bright portrait", sim::portrait_scene(1024, 768), kBright, 9.2, 0.95},
    };
    for (const auto& c : cases) {
        sim::SimulatedCapture capture = hold_burst(c.scene, c.light);
        const VantoResult run = run_vanto(capture);
        ASSERT_EQ(run.result, KEL_NYXE_OK);
        const sim::PictureScore score = score_of(run, capture);
        SCOPED_TRACE(testing::Message() << c.name << ": " << describe(score));
        EXPECT_GT(score.gain, c.gain);
        EXPECT_GT(score.detail, c.detail);
        EXPECT_LT(score.worse, 0.001);
    }
}

TEST(Vanto, WhatMovesStaysAsTheReferenceShowsIt) {
    sim::Scene scene = sim::street_scene(1000, 760);
    scene.movers = {sim::walking_figure(scene), sim::moving_lamp(scene)};
    for (const Light& light : {kDark, kBright}) {
        sim::SimulatedCapture capture = hold_burst(scene, light);
        const VantoResult run = run_vanto(capture);
        ASSERT_EQ(run.result, KEL_NYXE_OK);
        const sim::PictureScore score = score_of(run, capture);
        SCOPED_TRACE(describe(score));
        EXPECT_LT(score.worse, 0.002);
        EXPECT_GT(score.gain, 7.5);
    }
}

// A card passes before a wall that is as bright: only its colour differs, and by less than the noise of a sample.
TEST(Vanto, FaintColoursLeaveNoGhost) {
    constexpr int kLeft = 300, kTop = 200, kSize = 200;
    sim::Scene scene;
    scene.width = 800;
    scene.height = 600;
    const cv::Size size(800 + 2 * sim::Scene::kMargin, 600 + 2 * sim::Scene::kMargin);
    scene.light = {cv::Mat(size, CV_32FC1, cv::Scalar(0.03)), cv::Mat(size, CV_32FC1, cv::Scalar(0.03)),
                   cv::Mat(size, CV_32FC1, cv::Scalar(0.03))};
    const cv::Mat card(kSize, kSize, CV_32FC4, cv::Scalar(0.024, 0.03, 0.036, 1));
    scene.movers = {{[card](float) { return card; }, {kLeft, kTop}, {40, 0}}};
    sim::SimulatedCapture capture = hold_burst(scene, {1, 16});
    const VantoResult run = run_vanto(capture);
    ASSERT_EQ(run.result, KEL_NYXE_OK);
    const cv::Mat truth = capture.truth(0);
    const double white = 16383 - 1024;
    double error[4] = {}, light[4] = {};
    for (int y = kTop + 20; y < kTop + kSize - 20; ++y)
        for (int x = kLeft + kSize + 10; x < kLeft + kSize + 30; ++x) { // where the card stands in the other frames
            const int position = y % 2 * 2 + x % 2;
            const double real = truth.at<float>(y, x);
            error[position] += (run.samples[static_cast<std::size_t>(y * 800 + x)] - 1024) / white - real;
            light[position] += real;
        }
    for (int position = 0; position < 4; ++position) EXPECT_LT(std::abs(error[position] / light[position]), 0.1);
}

TEST(Vanto, FramesLieOnTheReferenceWithinACell) {
    const sim::Scene scenes[] = {sim::street_scene(1024, 768), sim::room_scene(1024, 768)};
    for (const Light& light : {kBright, kDark, Light{0.25f, 32}}) {
        int frames = 0, good = 0;
        for (const sim::Scene& scene : scenes)
            for (std::uint32_t seed = 1; seed <= 2; ++seed) {
                sim::SimulatedCapture capture = hold_burst(scene, light, seed);
                Burst burst;
                for (const _tag_RAWImage& frame : capture.records()) burst.frames.push_back(frame.view());
                burst.layout = {0, {1024, 1024, 1024, 1024}};
                burst.noise = measure_noise(burst.frames[0], burst.layout);
                const BurstAlignment alignment(burst);
                for (int i = 1; i < std::ssize(burst.frames); ++i) {
                    const Homography map = alignment.align(static_cast<std::size_t>(i)).map;
                    const cv::Matx33d truth = capture.homography(0, i);
                    double worst = 0;
                    for (const cv::Point2d cell :
                         {cv::Point2d(0, 0), cv::Point2d(511, 0), cv::Point2d(0, 383), cv::Point2d(511, 383)}) {
                        const cv::Vec3d p = truth * cv::Vec3d(2 * cell.x + 0.5, 2 * cell.y + 0.5, 1);
                        const cv::Point2d q = map_point(map, cell);
                        worst =
                            std::max(worst, std::hypot((p[0] / p[2] - 0.5) / 2 - q.x, (p[1] / p[2] - 0.5) / 2 - q.y));
                    }
                    ++frames;
                    good += worst < 1;
                }
            }
        EXPECT_GE(good, 0.95 * frames) << "gain " << light.sensor_gain;
    }
}

// Whatever rest the tiles leave at the right and the bottom.
TEST(Vanto, EverySizeAndFormatIsMergedToItsEdges) {
    const sim::Scene scene = sim::street_scene(728, 728);
    for (int i = 0; i < 9; ++i) {
        sim::Scene part = scene;
        part.width = 528 + 2 * (11 * i % 101);
        part.height = 728 - 2 * (7 * i % 101);
        sim::CaptureSettings settings = sim::burst(3);
        settings.bayer = i % 4;
        settings.depth = 10 + 2 * (i % 3);
        settings.padding = i;
        sim::SimulatedCapture capture = sim::simulate(part, settings);
        const VantoResult run = run_vanto(capture);
        ASSERT_EQ(run.result, KEL_NYXE_OK);
        const _tag_RAWImage single = capture.records()[0];
        const sim::Picture picture = {{run.samples.data(), part.width, part.height},
                                      static_cast<float>(single.black_level[0])};
        const __tag_rect edges[] = {{0, 0, part.width, 72},
                                    {part.width - 72, 0, part.width, part.height},
                                    {0, part.height - 72, part.width, part.height}};
        for (const __tag_rect& edge : edges) {
            const sim::PictureScore score = sim::score(picture, sim::picture(single), capture.truth(0), &edge);
            SCOPED_TRACE(testing::Message() << part.width << " x " << part.height << ", " << describe(score));
            EXPECT_GT(score.gain, 3);
            EXPECT_LT(score.worse, 0.01);
        }
    }
}

TEST(Vanto, AFailedAllocationIsReportedAndTouchesNothing) {
    sim::SimulatedCapture capture = hold_burst(sim::street_scene(640, 528), kDark, 1, 3);
    const std::vector<std::uint16_t> untouched(640 * 528, 0xAAAA);
    ASSERT_EQ(run_vanto(capture).result, KEL_NYXE_OK);
    const long blocks = platform::live_memory_blocks();
    for (int n = 1;; ++n) {
        platform::memory_fault().arm(n);
        const VantoResult run = run_vanto(capture);
        if (platform::memory_fault().pending()) break;
        EXPECT_EQ(run.result, KEL_NYXE_ERR_NO_MEMORY) << n;
        EXPECT_EQ(run.samples, untouched) << n;
        EXPECT_EQ(platform::live_memory_blocks(), blocks);
    }
    platform::memory_fault().arm(0);
    const auto run_failing = [&](long n) { return run_vanto(capture, {}, [n] { test::arm_heap_fault(n); }); };
    run_failing(0);
    const long allocations = test::heap_allocations();
    ASSERT_GT(allocations, 100);
    int failures = 0;
    for (long i = 0; i < 50; ++i) {
        const VantoResult run = run_failing(1 + allocations * i / 50);
        test::arm_heap_fault(0);
        if (run.result == KEL_NYXE_OK) continue; // allocations that can be done without, such as those of a search
        ++failures;
        EXPECT_EQ(run.result, KEL_NYXE_ERR_NO_MEMORY) << i;
        EXPECT_EQ(run.samples, untouched) << i;
    }
    EXPECT_GT(failures, 40);
}

TEST(Vanto, FramesMayComeOneByOne) {
    tools::Capture capture = hold_burst(sim::street_scene(640, 528), kDark, 1, 4);
    const std::vector<std::uint16_t> expected = run_vanto(capture).samples;
    std::vector<OvlxImage> frames;
    for (int i = 0; i < 4; ++i) frames.push_back(capture.descriptor(i));
    tools::Capture sensor = capture;
    for (tools::CapturedFrame& frame : capture.frames) std::fill(frame.samples.begin(), frame.samples.end(), 0);

    VANTOHandle* handle = nullptr;
    ASSERT_EQ(KVANTO_VANTOPLUS_Init(nullptr, handle), KEL_NYXE_OK);
    KVANTO_WorkModeSet(*handle, VantoWorkMode::kOneByOne);
    ASSERT_EQ(KVANTO_SetRawInfo(*handle, raw_info(capture)), KEL_NYXE_OK);
    std::thread camera([&] {
        for (const int i : {2, 0, 1, 3}) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            std::copy(sensor.frames[static_cast<std::size_t>(i)].samples.begin(),
                      sensor.frames[static_cast<std::size_t>(i)].samples.end(),
                      capture.frames[static_cast<std::size_t>(i)].samples.begin());
            KVANTO_FrameReady(*handle, i);
        }
    });
    const int aligned = KVANTO_ProcessFrames_MT(*handle, frames, 0);
    camera.join();
    ASSERT_EQ(aligned, KEL_NYXE_OK);
    std::vector<std::uint16_t> merged(expected.size());
    OvlxImage output = frames[0];
    output.planes[0] = reinterpret_cast<std::uint8_t*>(merged.data());
    EXPECT_EQ(KVANTO_RunVantoplusImage(*handle, {}, output), KEL_NYXE_OK);
    KVANTO_VANTOPLUS_Uninit(handle);
    EXPECT_EQ(merged, expected);
}

TEST(Vanto, RefusesFramesThatDoNotFitTogether) {
    tools::Capture capture = hold_burst(sim::street_scene(640, 528), kDark, 1, 2);
    std::vector<OvlxImage> frames = {capture.descriptor(0), capture.descriptor(1)};
    VANTOHandle* handle = nullptr;
    ASSERT_EQ(KVANTO_VANTOPLUS_Init(nullptr, handle), KEL_NYXE_OK);
    EXPECT_EQ(KVANTO_RunVantoplusImage(*handle, {}, frames[0]), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, {}, 0), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, frames, 2), KEL_NYXE_ERR_INVALID_PARAM);
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, std::vector<OvlxImage>(21, frames[0]), 0), KEL_NYXE_ERR_INVALID_PARAM);
    frames[1].height -= 2;
    EXPECT_EQ(KVANTO_ProcessFrames_MT(*handle, frames, 0), KEL_NYXE_ERR_INVALID_PARAM);
    KVANTO_VANTOPLUS_Uninit(handle);
    KVANTO_VANTOPLUS_Uninit(nullptr);
}

} // namespace nyxe
