// What VANTO makes of simulated bursts, judged against the truth.
#include <cmath>

#include <gtest/gtest.h>

#include "simulator/lights.h"
#include "vanto/alignment.h"
#include "vanto/burst.h"

namespace nyxe::vanto {

namespace {

testing::Message describe(const sim::PictureScore& score) {
    return testing::Message() << score.gain << " dB, dark " << score.dark_gain << " dB, worse " << score.worse
                              << ", detail " << score.detail;
}

// How far off the motion is at the worst corner, in cells.
double corner_error(const registration::PictureMotion& motion, const sim::SimulatedCapture& capture, int frame) {
    const cv::Matx33d truth = capture.homography(0, frame);
    const int right = capture.width / 2 - 1, bottom = capture.height / 2 - 1;
    double worst = 0;
    for (const cv::Point2d cell :
         {cv::Point2d(0, 0), cv::Point2d(right, 0), cv::Point2d(0, bottom), cv::Point2d(right, bottom)}) {
        const cv::Vec3d p = truth * cv::Vec3d(2 * cell.x + 0.5, 2 * cell.y + 0.5, 1); // the middle of the cell
        const cv::Point2d real((p[0] / p[2] - 0.5) / 2, (p[1] / p[2] - 0.5) / 2);
        worst = std::max(worst, cv::norm(real - motion(cell)));
    }
    return worst;
}

// A card passes before a wall that is as bright: only its colour differs, and by less than the noise of a sample. The
// trace that it leaves, as a share of the wall's light.
double trace_of_faint_card(int tolerance) {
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
    BurstRunParams params;
    params.DiffTor = tolerance;
    const VantoResult run = run_vanto(capture, params);
    EXPECT_EQ(run.result, KEL_NYXE_OK);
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
    double worst = 0;
    for (int position = 0; position < 4; ++position)
        worst = std::max(worst, std::abs(error[position] / light[position]));
    return worst;
}

// Of the green samples in every other row.
double deviation(View<const std::uint16_t> samples) {
    double sum = 0, squares = 0;
    int count = 0;
    for (int y = 0; y < samples.height(); y += 2)
        for (int x = 1; x < samples.width(); x += 2, ++count) {
            const double value = samples.at(x, y);
            sum += value;
            squares += value * value;
        }
    return std::sqrt(squares / count - sum / count * sum / count);
}

} // namespace

// Perfect alignment and a plain average would gain 7.8 dB. Beside lights it is as clean as elsewhere.
TEST(Vanto, HandHeldBurstLosesNoiseAndKeepsDetail) {
    const struct {
        const char* name;
        sim::Scene scene;
        Light light;
        double gain, detail, rims;
    } cases[] = {
        {"dark street", sim::street_scene(1280, 960), kDark, 9.2, 0.93, 0.19},
        {"bright street", sim::street_scene(1280, 960), kBright, 7.8, 0.95, 0.06},
        {"dark room", sim::room_scene(1024, 768), kDark, 9.2, 0.92, 0.1},
        {"bright portrait", sim::portrait_scene(1024, 768), kBright, 9.2, 0.95, 0.01},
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
        EXPECT_LT(sim::score_lights(picture_of(run, capture), capture, 0).rims, c.rims);
    }
}

// The two greens of a cell are mixed when a frame is shifted.
TEST(Vanto, EachPlaceOfTheCellMayHaveABlackLevelOfItsOwn) {
    sim::CaptureSettings settings = sim::burst(6);
    settings.bayer = ZBP_GRBG;
    sim::SimulatedCapture even = sim::simulate(sim::street_scene(800, 600), settings);
    settings.black_levels = {60, 66, 64, 71};
    sim::SimulatedCapture uneven = sim::simulate(sim::street_scene(800, 600), settings);
    EXPECT_NEAR(score_of(run_vanto(uneven), uneven).gain, score_of(run_vanto(even), even).gain, 0.2);
}

// Few frames can be merged wave by wave there.
TEST(Vanto, BlurredBurstIsCleanBesideLights) {
    sim::Scene scene = sim::street_scene(1024, 768);
    scene.movers = {sim::walking_figure(scene), sim::moving_lamp(scene)};
    sim::CaptureSettings settings = sim::burst(6);
    settings.sensor_gain = 8;
    settings.blur = 10;
    settings.seed = 31; // the first frame is sharp
    sim::SimulatedCapture capture = sim::simulate(scene, settings);
    const VantoResult run = run_vanto(capture);
    ASSERT_EQ(run.result, KEL_NYXE_OK);
    EXPECT_LT(sim::score_lights(picture_of(run, capture), capture, 0).rims, 0.1);
    EXPECT_GT(score_of(run, capture).detail, 0.95);
}

// What chance makes of noise there is no texture. Left in some places and calmed around them, it would look like one.
TEST(Vanto, NoNoisePassesForDetailInNearDarkness) {
    constexpr int kSide = 640;
    const cv::Mat faint(kSide + 2 * sim::Scene::kMargin, kSide + 2 * sim::Scene::kMargin, CV_32FC1, cv::Scalar(0.002));
    sim::Scene scene;
    scene.width = scene.height = kSide;
    scene.light = {faint, faint, faint};
    sim::SimulatedCapture capture = hold_burst(scene, {1, 32});
    BurstRunParams params;
    params.gainLevel = 100;
    const VantoResult run = run_vanto(capture, params);
    ASSERT_EQ(run.result, KEL_NYXE_OK);
    const double single = deviation(capture.records()[0].view());
    EXPECT_LT(deviation({run.samples.data(), kSide, kSide}), 0.12 * single);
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

// Seen from a moving hand, what is near shifts against the background.
TEST(Vanto, NearThingsAreMergedToo) {
    constexpr int kLeft = 250, kTop = 150, kSize = 360;
    sim::Scene scene = sim::street_scene(800, 600).dimmed(kBright.scene);
    cv::Mat card(kSize, kSize, CV_32FC4);
    for (int y = 0; y < kSize; ++y)
        for (int x = 0; x < kSize; ++x) {
            const cv::Point from(x + 60, y + 200); // bricks
            card.at<cv::Vec4f>(y, x) = {scene.light[0].at<float>(from), scene.light[1].at<float>(from),
                                        scene.light[2].at<float>(from), 1};
        }
    scene.movers = {{[card](float) { return card; }, {kLeft, kTop}, {1, -0.5f}}};
    sim::SimulatedCapture capture = hold_burst(scene, {1, kBright.sensor_gain});
    const VantoResult run = run_vanto(capture);
    ASSERT_EQ(run.result, KEL_NYXE_OK);
    const __tag_rect near = {kLeft + 30, kTop + 30, kLeft + kSize - 30, kTop + kSize - 30};
    const _tag_RAWImage single = capture.records()[0];
    const sim::PictureScore score =
        sim::score({{run.samples.data(), 800, 600}, 1024}, sim::picture(single), capture.truth(0), &near);
    SCOPED_TRACE(describe(score));
    EXPECT_GT(score.gain, 4.7);
    EXPECT_GT(score.detail, 0.95);
}

TEST(Vanto, FaintColoursLeaveNoGhostUnlessDifferencesAreTolerated) {
    const double strict = trace_of_faint_card(0), tolerant = trace_of_faint_card(20);
    EXPECT_LT(strict, 0.1);
    EXPECT_GT(tolerant, 1.5 * strict);
}

// Where the window clips there is no noise, and few places are as bright as each other.
TEST(Vanto, NoiseIsKnownInADarkRoomWithABrightWindow) {
    const sim::Scene scene = sim::room_scene(1000, 760);
    for (const float gain : {1.0f, 4.0f, 100.0f}) {
        sim::CaptureSettings settings = sim::burst(1);
        settings.sensor_gain = gain;
        sim::SimulatedCapture capture = sim::simulate(scene, settings);
        const FrameNoise noise = measure_noise(capture.records()[0].view(), {0, {1024, 1024, 1024, 1024}});
        // On the 10-bit scale the simulator's variance is 0.15 g s + 0.04 g^2 + 2.
        EXPECT_NEAR(noise.slope / (16 * 0.15f * gain), 1, 0.25) << "gain " << gain;
        EXPECT_NEAR(noise.offset / (256 * (0.04f * gain * gain + 2)), 1, 0.25) << "gain " << gain;
    }
}

TEST(Vanto, FramesLieOnTheReferenceWithinACell) {
    const sim::Scene scenes[] = {sim::street_scene(1024, 768), sim::room_scene(1024, 768)};
    for (const Light& light : {kBright, kDark, Light{0.25f, 32}}) {
        int frames = 0, good = 0;
        for (const sim::Scene& scene : scenes) {
            sim::SimulatedCapture capture = hold_burst(scene, light);
            Burst burst;
            for (const _tag_RAWImage& frame : capture.records()) burst.frames.push_back(frame.view());
            burst.layout = {0, {1024, 1024, 1024, 1024}};
            burst.noise = measure_noise(burst.frames[0], burst.layout);
            const Motions motions = BurstAlignment(burst).align(0, burst.frames.size());
            for (int i = 1; i < std::ssize(motions); ++i, ++frames)
                good += corner_error(motions[static_cast<std::size_t>(i)], capture, i) < 1;
        }
        EXPECT_GE(good, 0.95 * frames) << "gain " << light.sensor_gain;
    }
}

} // namespace nyxe::vanto
