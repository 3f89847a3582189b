// What is left of noise and of people who passed, too faint to be seen in single pixels.
#include <gtest/gtest.h>

#include <cmath>

#include <opencv2/imgproc.hpp>

#include "plexo/gpu_merge.h"

namespace nyxe {
namespace {

sim::CaptureSettings dark_burst(float sensor_gain) {
    sim::CaptureSettings settings = sim::burst(6);
    settings.sensor_gain = sensor_gain;
    return settings;
}

Merged merge(const sim::SimulatedCapture& simulated) {
    GpuEngine gpu;
    if (gpu.result != 0) return {gpu.result, {}, {}};
    tools::Capture capture = simulated; // its frames are rewritten
    return merge(gpu.engine, capture);
}

} // namespace

// The denoiser takes noise that neighbours share for structure.
TEST(Burst, SharesNoNoiseAmongNeighboursInTheDark) {
    const sim::SimulatedCapture simulated = sim::simulate(sim::street_scene(1280, 960).dimmed(0.125f), dark_burst(40));
    const Merged merged = merge(simulated);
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

// People as bright as the grass behind them hide in the noise of single pixels.
TEST(Burst, LeavesNoHazeWherePeoplePassed) {
    sim::Scene scene = sim::dusk_scene(1280, 960);
    scene.movers = sim::passers_by(scene, 0.1f);
    const sim::SimulatedCapture simulated = sim::simulate(scene, dark_burst(32));
    const Merged merged = merge(simulated);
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
    EXPECT_LT(haze, 0.05);
}

// In the wind every blade has a way of its own, and noise hides it.
TEST(Burst, KeepsGrassThatSways) {
    sim::Scene scene = sim::dusk_scene(1280, 960);
    scene.sway = 4;
    const sim::SimulatedCapture simulated = sim::simulate(scene, dark_burst(32));
    const Merged merged = merge(simulated);
    ASSERT_EQ(merged.result, 0);
    // Waves of 8 to 32 samples in one green, where the grass is.
    const auto texture = [](const cv::Mat& samples) {
        cv::Mat green(200, 600, CV_32F), fine, coarse;
        for (int y = 0; y < green.rows; ++y)
            for (int x = 0; x < green.cols; ++x) green.at<float>(y, x) = samples.at<float>(2 * y + 520, 2 * x + 41);
        cv::blur(green, fine, {4, 4});
        cv::blur(green, coarse, {16, 16});
        return cv::Mat((fine - coarse) / cv::mean(green)[0]);
    };
    cv::Mat output;
    merged.output.convertTo(output, CV_32F);
    const cv::Mat truth = texture(simulated.truth(0));
    const double kept = texture(output).dot(truth) / truth.dot(truth);
    std::printf("grass kept: %.3f\n", kept);
    EXPECT_GT(kept, 0.9);
}

// Dark trousers before a dark field differ from it by less than the noise of a sample.
TEST(Burst, KeepsPeopleWholeInTheDark) {
    const sim::CaptureSettings settings = dark_burst(64);
    sim::Scene scene = sim::dusk_scene(1280, 960);
    const cv::Mat field = sim::simulate(scene.dimmed(0.5f), settings).truth(0);
    scene.movers = {sim::walking_figure(scene)};
    const sim::SimulatedCapture simulated = sim::simulate(scene.dimmed(0.5f), settings);
    const Merged merged = merge(simulated);
    ASSERT_EQ(merged.result, 0);
    const cv::Mat truth = simulated.truth(0);
    double kept = 0, all = 0;
    for (int y = 0; y < truth.rows; y += 2)
        for (int x = 1; x < truth.cols; x += 2) { // a green of each cell
            const float light = field.at<float>(y, x), darker = light - truth.at<float>(y, x);
            if (darker <= 0) continue;
            kept += darker * (light - merged.output.at<std::uint16_t>(y, x) / 16383.0);
            all += darker * darker;
        }
    std::printf("trousers kept: %.3f\n", kept / all);
    EXPECT_GT(kept / all, 0.8);
}

} // namespace nyxe
