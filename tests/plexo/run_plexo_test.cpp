// The GPU merge as the pipeline runs it, on simulated bursts, judged against the truth.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <thread>

#include "plexo/gpu_merge.h"
#include "raw/lens_shading.h"
#include "simulator/lights.h"

namespace {

using namespace nyxe;

// bayer and depth go into the simulated capture, while demosaic picks the way the engine is set
// up.
struct Shape {
    int width, height, bayer, depth;
    int demosaic = 0;
};

class SingleFrame : public testing::TestWithParam<Shape> {};

// Demosaicing keeps the samples that were there, so one frame comes back as it went in, but for its corrections.
TEST_P(SingleFrame, ComesBackCorrected) {
    const Shape shape = GetParam();
    sim::CaptureSettings settings = sim::burst(1);
    settings.bayer = shape.bayer;
    settings.depth = shape.depth;
    settings.black_levels = {64, 65, 66, 63};
    tools::Capture capture = sim::simulate(sim::street_scene(shape.width, shape.height).dimmed(0.5f), settings);

    // The expected frame is corrected on the processor in a copy, because merging rewrites the
    // frames of the capture it is given.
    tools::Capture expected = capture;
    _tag_RAWImage frame = expected.records()[0];
    // This must be the same gain as the one handed to merge below.
    frame.ispGain = 1.5f;
    cv::Mat gains(shape.height, shape.width, CV_16UC1);
    lsc_resize(capture.lens_shading(), gains, shape.bayer, frame.awb_gain);
    apply_lsc_digitalgain(frame, gains);

    GpuEngine gpu(shape.demosaic);
    ASSERT_EQ(gpu.result, 0);
    const Merged merged = merge(gpu.engine, capture, 1.5f);
    ASSERT_EQ(merged.result, 0);
    int differing = 0;
    // Only the rectangle that the merge reports is compared; nothing is asked of the samples
    // outside it.
    for (int y = merged.rect.top; y < merged.rect.bottom; ++y)
        for (int x = merged.rect.left; x < merged.rect.right; ++x) {
            const int wanted = frame.view().at(x, y);
            const int found = merged.output.at<std::uint16_t>(y, x);
            // The tolerance grows with the sample: at 10000 a difference of 14 passes and 15 does
            // not. All misses are counted, but only the first four are printed.
            if (std::abs(found - wanted) > 4 + wanted * 0.001 && ++differing < 5)
                ADD_FAILURE() << x << ", " << y << ": " << found << " for " << wanted;
        }
    EXPECT_EQ(differing, 0);
}

// Together these cover the four Bayer orders, both depths, both ways of demosaicing, and sizes
// such as 1286 by 962 that 4 does not divide. Sizes stay even, since a Bayer cell is two by two.
INSTANTIATE_TEST_SUITE_P(Shapes, SingleFrame,
                         testing::Values(Shape{1280, 960, ZBP_RGGB, 14}, Shape{1284, 964, ZBP_GRBG, 14},
                                         Shape{1286, 962, ZBP_GBRG, 14}, Shape{640, 528, ZBP_BGGR, 14},
                                         Shape{640, 528, ZBP_RGGB, 10}, Shape{640, 528, ZBP_GRBG, 14, 1}));

// result is the merge's own code, 0 for success; the scores are worked out whatever it is.
struct Score {
    sim::PictureScore score;
    sim::LightScore lights;
    int result;
};

// Merges a simulated burst and compares the outcome with the truth and with the reference frame
// alone. A gain_div of 0 is the usual tuning.
Score merge_and_score(Engine& engine, const sim::Scene& scene, const sim::CaptureSettings& settings,
                      float gain_div = 0) {
    const sim::SimulatedCapture simulated = sim::simulate(scene, settings);
    // The merge rewrites its capture, so the single frame to compare with has to come from a
    // second copy.
    tools::Capture untouched = simulated;
    tools::Capture capture = simulated;
    const Merged merged = merge(engine, capture, 1, gain_div);
    const sim::Picture picture = picture_of(merged.output);
    return {sim::score(picture, sim::picture(untouched.records()[0]), simulated.truth(0), &merged.rect),
            sim::score_lights(picture, simulated, 0, &merged.rect), merged.result};
}

TEST(Burst, GainsAsMuchAsSixFramesCan) {
    GpuEngine gpu;
    ASSERT_EQ(gpu.result, 0);
    const Score still = merge_and_score(gpu.engine, sim::street_scene(1600, 1202), sim::burst(6));
    ASSERT_EQ(still.result, 0);
    std::printf("still: %.2f dB, dark %.2f dB, worse %.4f, detail %.3f\n", still.score.gain, still.score.dark_gain,
                still.score.worse, still.score.detail);
    // Averaging independent noise over six frames lowers it by 10 * log10(6) = 7.8 dB, so this
    // asks for more than a plain mean.
    EXPECT_GE(still.score.gain, 8.5);
    EXPECT_GE(still.score.detail, 0.92);
}

// Some camera modes keep more detail in some light, at the price of some noise. The next capture is none the wiser.
TEST(Burst, KeepsMoreDetailWhereTheTuningAsksForIt) {
    GpuEngine gpu;
    ASSERT_EQ(gpu.result, 0);
    const sim::Scene scene = sim::street_scene(1280, 960);
    // The careful merge has to come first on the shared engine. If its 8 stayed behind, the usual
    // merge would score the same and both comparisons below would fail.
    const Score careful = merge_and_score(gpu.engine, scene, sim::burst(6), 8);
    const Score usual = merge_and_score(gpu.engine, scene, sim::burst(6));
    std::printf("careful %.2f %.3f usual %.2f %.3f\n", careful.score.gain, careful.score.detail, usual.score.gain,
                usual.score.detail);
    EXPECT_GT(careful.score.detail, usual.score.detail + 0.003);
    EXPECT_LT(careful.score.gain, usual.score.gain - 0.5);
    EXPECT_GT(careful.score.gain, 7);
}

// A bright edge is never quite in its place, which says nothing against what lies beside it.
TEST(Burst, IsCleanBesideLights) {
    GpuEngine gpu;
    ASSERT_EQ(gpu.result, 0);
    sim::Scene scene = sim::street_scene(2048, 1536);
    // With nobody walking, the frames differ only by the shaking hand and the noise, so a rim
    // beside a light cannot be put down to movers.
    scene.movers.clear();
    sim::CaptureSettings settings = sim::burst(6);
    settings.seed = 11;
    settings.shake = 2;
    const Score still = merge_and_score(gpu.engine, scene, settings);
    ASSERT_EQ(still.result, 0);
    EXPECT_LT(still.lights.rims, 0.09);
}

// The hand moves in all frames but the reference.
TEST(Burst, KeepsTheDetailOfItsOneSharpFrame) {
    GpuEngine gpu;
    ASSERT_EQ(gpu.result, 0);
    sim::CaptureSettings settings = sim::burst(6);
    settings.sensor_gain = 4;
    const sim::Scene scene = sim::room_scene(1280, 960);
    const Score still = merge_and_score(gpu.engine, scene, settings);
    // Starts at 1, because frame 0 is the reference and stays sharp. Scene and other settings are
    // those of the still run, so blur is the only difference between the two scores.
    for (std::size_t i = 1; i < settings.exposures.size(); ++i) settings.exposures[i].blur = 8;
    const Score blurred = merge_and_score(gpu.engine, scene, settings);
    std::printf("still: %.2f dB, detail %.3f; blurred: %.2f dB, detail %.3f\n", still.score.gain, still.score.detail,
                blurred.score.gain, blurred.score.detail);
    // The bounds are relative to the still run: had that kept a detail of 0.95, this one would
    // have to keep 0.85.
    EXPECT_GE(blurred.score.detail, 0.895 * still.score.detail);
    EXPECT_GE(blurred.score.gain, 0.86 * still.score.gain);
}

TEST(Burst, LeavesNoGhosts) {
    GpuEngine gpu;
    ASSERT_EQ(gpu.result, 0);
    sim::Scene scene = sim::street_scene(1600, 1202);
    // Replaces the movers that the street comes with, leaving one dark and one bright kind of
    // motion to go wrong.
    scene.movers = {sim::walking_figure(scene), sim::moving_lamp(scene)};
    const Score moving = merge_and_score(gpu.engine, scene, sim::burst(6));
    ASSERT_EQ(moving.result, 0);
    std::printf("moving: %.2f dB, dark %.2f dB, worse %.4f, detail %.3f\n", moving.score.gain, moving.score.dark_gain,
                moving.score.worse, moving.score.detail);
    EXPECT_LT(moving.score.worse, 0.005);
}

// Merges two bursts of different sizes one after the other, then both at once, and wants the same
// pictures.
TEST(Contexts, ShareNothing) {
    const tools::Capture captures[2] = {sim::simulate(sim::street_scene(1280, 960), sim::burst(3)),
                                        sim::simulate(sim::street_scene(1360, 1020), sim::burst(3))};
    cv::Mat alone[2], together[2];
    const auto run = [&](int i, cv::Mat& output) {
        // Each run has its own engine and its own copy of the capture, so the threads share only
        // captures that neither changes. A failed engine leaves the output empty, which the checks
        // on emptiness and size below catch.
        GpuEngine gpu;
        tools::Capture capture = captures[i];
        if (gpu.result == 0) output = merge(gpu.engine, capture).output;
    };
    for (int i = 0; i < 2; ++i) run(i, alone[i]);
    std::thread other([&] { run(1, together[1]); });
    run(0, together[0]);
    // The other thread writes together[1], so it must have ended before the pictures are compared.
    other.join();
    for (int i = 0; i < 2; ++i) {
        ASSERT_FALSE(alone[i].empty());
        ASSERT_EQ(alone[i].size(), together[i].size());
        // The largest single difference must be 0. cv::norm needs equal sizes, hence the check
        // before it.
        EXPECT_EQ(cv::norm(alone[i], together[i], cv::NORM_INF), 0);
    }
}

} // namespace
