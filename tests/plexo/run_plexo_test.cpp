// The GPU merge as the pipeline runs it, on simulated bursts, judged against the truth.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <thread>

#include "nyxa/engine_state.h"
#include "nyxa/merge/merge.h"
#include "raw/lens_shading.h"
#include "simulator/capture.h"
#include "simulator/lights.h"
#include "simulator/measure.h"

namespace {

using namespace nyxe;

class GpuEngine {
public:
    explicit GpuEngine(int demosaic = 0) { result = plexo_initialize(&engine.plexo, demosaic); }
    ~GpuEngine() { plexo_uninitialize(&engine.plexo); }

    int result;
    Engine engine;
};

struct Merged {
    int result = -1;
    cv::Mat output; // CV_16UC1
    __tag_rect rect = {};
};

// The frames of `capture` are rewritten.
Merged merge(Engine& engine, tools::Capture& capture, float digital_gain = 1, float gain_div = 0) {
    Merged merged;
    merged.output = cv::Mat(capture.height, capture.width, CV_16UC1);
    std::vector<_tag_RAWImage> frames = capture.records();
    DSKMG_Param param;
    param.lensShading = capture.lens_shading();
    param.out_rect = {0, 0, capture.width, capture.height};
    effect_param tuning;
    tuning.plexo_gain_div = gain_div;
    OvlxImage output = capture.descriptor(0);
    output.planes[0] = merged.output.data;
    MergeJob job = {engine,  frames,      static_cast<int>(frames.size()), cv::Mat(), param, tuning, output, nullptr,
                    nullptr, digital_gain};
    merged.result = run_plexo(job);
    merged.rect = param.out_rect;
    return merged;
}

sim::Picture picture_of(const cv::Mat& samples) {
    return {{samples.ptr<std::uint16_t>(), samples.cols, samples.rows}, 0};
}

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

    tools::Capture expected = capture;
    _tag_RAWImage frame = expected.records()[0];
    frame.ispGain = 1.5f;
    cv::Mat gains(shape.height, shape.width, CV_16UC1);
    lsc_resize(capture.lens_shading(), gains, shape.bayer, frame.awb_gain);
    apply_lsc_digitalgain(frame, gains);

    GpuEngine gpu(shape.demosaic);
    ASSERT_EQ(gpu.result, 0);
    const Merged merged = merge(gpu.engine, capture, 1.5f);
    ASSERT_EQ(merged.result, 0);
    int differing = 0;
    for (int y = merged.rect.top; y < merged.rect.bottom; ++y)
        for (int x = merged.rect.left; x < merged.rect.right; ++x) {
            const int wanted = frame.view().at(x, y);
            const int found = merged.output.at<std::uint16_t>(y, x);
            if (std::abs(found - wanted) > 4 + wanted * 0.001 && ++differing < 5)
                ADD_FAILURE() << x << ", " << y << ": " << found << " for " << wanted;
        }
    EXPECT_EQ(differing, 0);
}

INSTANTIATE_TEST_SUITE_P(Shapes, SingleFrame,
                         testing::Values(Shape{1280, 960, ZBP_RGGB, 14}, Shape{1284, 964, ZBP_GRBG, 14},
                                         Shape{1286, 962, ZBP_GBRG, 14}, Shape{640, 528, ZBP_BGGR, 14},
                                         Shape{640, 528, ZBP_RGGB, 10}, Shape{640, 528, ZBP_GRBG, 14, 1}));

struct Score {
    sim::PictureScore score;
    sim::LightScore lights;
    int result;
};

Score merge_and_score(Engine& engine, const sim::Scene& scene, const sim::CaptureSettings& settings,
                      float gain_div = 0) {
    const sim::SimulatedCapture simulated = sim::simulate(scene, settings);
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
    EXPECT_GE(still.score.gain, 8.5);
    EXPECT_GE(still.score.detail, 0.92);
}

// The denoiser takes noise that neighbours share for structure.
TEST(Burst, SharesNoNoiseAmongNeighboursInTheDark) {
    GpuEngine gpu;
    ASSERT_EQ(gpu.result, 0);
    sim::CaptureSettings settings = sim::burst(6);
    settings.sensor_gain = 40;
    const sim::SimulatedCapture simulated = sim::simulate(sim::street_scene(1280, 960).dimmed(0.125f), settings);
    tools::Capture capture = simulated;
    const Merged merged = merge(gpu.engine, capture);
    ASSERT_EQ(merged.result, 0);
    const cv::Mat truth = simulated.truth(0);
    double both = 0, squares = 0;
    for (int y = 100; y < 860; y += 2)
        for (int x = 100; x < 1180; x += 2) { // the two greens of a cell
            const float light = truth.at<float>(y, x + 1), other_light = truth.at<float>(y + 1, x);
            if (light > 0.01f || std::abs(light - other_light) > 0.1f * light) continue;
            const double one = merged.output.at<std::uint16_t>(y, x + 1) - 16383 * light;
            const double other = merged.output.at<std::uint16_t>(y + 1, x) - 16383 * other_light;
            both += one * other;
            squares += (one * one + other * other) / 2;
        }
    std::printf("shared: %.3f\n", both / squares);
    EXPECT_LT(both / squares, 0.135);
}

// Some camera modes keep more detail, at the price of some noise.
TEST(Burst, KeepsMoreDetailWhereTheTuningAsksForIt) {
    GpuEngine gpu;
    ASSERT_EQ(gpu.result, 0);
    const sim::Scene scene = sim::street_scene(1280, 960);
    const Score usual = merge_and_score(gpu.engine, scene, sim::burst(6));
    const Score careful = merge_and_score(gpu.engine, scene, sim::burst(6), 8);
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
    for (std::size_t i = 1; i < settings.exposures.size(); ++i) settings.exposures[i].blur = 8;
    const Score blurred = merge_and_score(gpu.engine, scene, settings);
    std::printf("still: %.2f dB, detail %.3f; blurred: %.2f dB, detail %.3f\n", still.score.gain, still.score.detail,
                blurred.score.gain, blurred.score.detail);
    EXPECT_GE(blurred.score.detail, 0.895 * still.score.detail);
    EXPECT_GE(blurred.score.gain, 0.86 * still.score.gain);
}

TEST(Burst, LeavesNoGhosts) {
    GpuEngine gpu;
    ASSERT_EQ(gpu.result, 0);
    sim::Scene scene = sim::street_scene(1600, 1202);
    scene.movers = {sim::walking_figure(scene), sim::moving_lamp(scene)};
    const Score moving = merge_and_score(gpu.engine, scene, sim::burst(6));
    ASSERT_EQ(moving.result, 0);
    std::printf("moving: %.2f dB, dark %.2f dB, worse %.4f, detail %.3f\n", moving.score.gain, moving.score.dark_gain,
                moving.score.worse, moving.score.detail);
    EXPECT_LT(moving.score.worse, 0.005);
}

// People as bright as the grass behind them hide in the noise of single pixels.
TEST(Burst, LeavesNoHazeWherePeoplePassed) {
    GpuEngine gpu;
    ASSERT_EQ(gpu.result, 0);
    sim::Scene scene = sim::dusk_scene(1280, 960);
    scene.movers = sim::passers_by(scene, 0.1f);
    sim::CaptureSettings settings = sim::burst(6);
    settings.sensor_gain = 32;
    const sim::SimulatedCapture simulated = sim::simulate(scene, settings);
    tools::Capture capture = simulated;
    const Merged merged = merge(gpu.engine, capture);
    ASSERT_EQ(merged.result, 0);
    const cv::Mat truth = simulated.truth(0), people = simulated.moving(0, 0);
    cv::Mat passed(people.size(), CV_8UC1, cv::Scalar(0));
    for (int frame = 1; frame < 6; ++frame) passed |= simulated.moving(0, frame);
    // How much bluer a block is than it should be, apart from the white balance.
    constexpr int kSide = 32;
    const auto tint = [](const cv::Mat& samples) {
        double red = 0, blue = 0;
        for (int y = 0; y < kSide; y += 2)
            for (int x = 0; x < kSide; x += 2) red += samples.at<float>(y, x), blue += samples.at<float>(y + 1, x + 1);
        return std::log(blue / red);
    };
    cv::Mat output;
    merged.output.convertTo(output, CV_32F);
    double sums[2] = {}, squares[2] = {}, blocks[2] = {};
    for (int y = kSide; y + 2 * kSide < truth.rows; y += kSide / 2)
        for (int x = kSide; x + 2 * kSide < truth.cols; x += kSide / 2) {
            const cv::Rect block(x, y, kSide, kSide);
            const int crossed = cv::countNonZero(passed(block));
            if (cv::countNonZero(people(block)) > 0 || (crossed > 0 && crossed < kSide * kSide)) continue;
            const double bluer = tint(output(block)) - tint(truth(block));
            sums[crossed > 0] += bluer;
            squares[crossed > 0] += bluer * bluer;
            ++blocks[crossed > 0];
        }
    ASSERT_GT(blocks[1], 20);
    const double usual = sums[0] / blocks[0];
    const double haze = std::sqrt(squares[1] / blocks[1] - 2 * usual * sums[1] / blocks[1] + usual * usual);
    const double noise = std::sqrt(squares[0] / blocks[0] - usual * usual);
    std::printf("off in colour: %.4f, else %.4f\n", haze, noise);
    EXPECT_LT(haze, 0.07);
}

TEST(Contexts, ShareNothing) {
    const tools::Capture captures[2] = {sim::simulate(sim::street_scene(1280, 960), sim::burst(3)),
                                        sim::simulate(sim::street_scene(1360, 1020), sim::burst(3))};
    cv::Mat alone[2], together[2];
    const auto run = [&](int i, cv::Mat& output) {
        GpuEngine gpu;
        tools::Capture capture = captures[i];
        if (gpu.result == 0) output = merge(gpu.engine, capture).output;
    };
    for (int i = 0; i < 2; ++i) run(i, alone[i]);
    std::thread other([&] { run(1, together[1]); });
    run(0, together[0]);
    other.join();
    for (int i = 0; i < 2; ++i) {
        ASSERT_FALSE(alone[i].empty());
        ASSERT_EQ(alone[i].size(), together[i].size());
        EXPECT_EQ(cv::norm(alone[i], together[i], cv::NORM_INF), 0);
    }
}

} // namespace
