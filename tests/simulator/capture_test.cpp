/*
 * Holds the camera simulator against the settings it is given. simulate turns a Scene, with light
 * per colour and things that move, and CaptureSettings into a capture: sample frames, raw records,
 * and the truth about them such as blur, homographies and masks of what moves. Most tests take an
 * even scene and steady(), which turns off what would shift or shade the picture, and switch on
 * the effect they measure. Samples follow black + light * (white - black), with 64 and 1023 at 10
 * bits.
 */
#include "simulator/capture.h"

#include <cmath>

#include <gtest/gtest.h>

#include "base/bayer.h"
#include "base/mat.h"

namespace nyxe::sim {
namespace {

Scene flat_scene(int width, int height, cv::Vec3f light) {
    Scene scene;
    scene.width = width;
    scene.height = height;
    // The planes reach kMargin beyond the frame on each side, so frame position (x, y) lies at
    // (kMargin + x, kMargin + y).
    for (int colour = 0; colour < 3; ++colour)
        scene.light[static_cast<std::size_t>(colour)] =
            cv::Mat(height + 2 * Scene::kMargin, width + 2 * Scene::kMargin, CV_32FC1, cv::Scalar(light[colour]));
    return scene;
}

// Noise keeps its default, so a test that needs exact samples must set it to 0 itself.
CaptureSettings steady(std::vector<Exposure> exposures) {
    CaptureSettings settings;
    settings.exposures = std::move(exposures);
    settings.shake = settings.turn = settings.falloff = 0;
    settings.white_balance = {1, 1, 1};
    return settings;
}

struct Statistics {
    double mean, variance;
};

Statistics statistics(const _tag_RAWImage& frame) {
    cv::Scalar mean, deviation;
    cv::meanStdDev(as_mat(frame), mean, deviation);
    return {mean[0], deviation[0] * deviation[0]};
}

TEST(Simulator, AddsNoiseByLightAndGain) {
    for (const int depth : {10, 12, 14})
        for (const float gain : {1.0f, 16.0f, 64.0f})
            for (const float light : {0.2f, 0.6f}) {
                CaptureSettings settings = steady({{}});
                settings.sensor_gain = gain;
                settings.depth = depth;
                SimulatedCapture capture = simulate(flat_scene(512, 512, {light, light, light}), settings);
                const Statistics found = statistics(capture.records()[0]);
                // One step at 10 bits is 4 steps at 12 bits and 16 at 14, so means are divided by
                // this unit and variances by its square. For light 0.2 and gain 16 the signal is
                // 191.8 and the variance 0.15 * 16 * 191.8 + 0.04 * 256 + 2 = 472.6.
                const double unit = 1 << (depth - 10), signal = light * (1023 - 64);
                const double variance = 0.15 * gain * signal + 0.04 * gain * gain + 2;
                if (variance > 6000) continue; // clips
                EXPECT_NEAR(found.mean / unit, 64 + signal, 0.5) << depth << " bits, gain " << gain;
                EXPECT_NEAR(found.variance / (unit * unit) / variance, 1, 0.03) << depth << " bits, gain " << gain;
            }
}

TEST(Simulator, ExposesLikeACamera) {
    CaptureSettings settings = steady({{-4}, {-2}, {0}, {0, 2}});
    settings.noise = 0;
    SimulatedCapture capture = simulate(flat_scene(64, 64, {0.5f, 0.5f, 0.5f}), settings);
    // An ev of -4 leaves a sixteenth of the light, a mean of 64 + 959 * 0.03125 = 94. The last
    // frame has an ev of 0, but its second value halves the light.
    const double expected[] = {0.5 / 16, 0.5 / 4, 0.5, 0.25};
    const std::vector<_tag_RAWImage> records = capture.records();
    for (std::size_t i = 0; i < 4; ++i) {
        EXPECT_NEAR(statistics(records[i]).mean, 64 + 959 * expected[i], 0.6);
        // The record must agree with the samples: shutter times gain is 1.6 at an ev of 0 and
        // falls in step with the brightness.
        EXPECT_NEAR(records[i].shutter * records[i].sensorGain, 1.6f * 2 * expected[i], 1e-4);
    }
    // Light far above white has to stop at 1023 and not wrap around.
    SimulatedCapture lamp = simulate(flat_scene(64, 64, {9, 9, 9}), settings);
    EXPECT_EQ(lamp.frames[2].samples, std::vector<std::uint16_t>(64 * 64, 1023));
}

TEST(Simulator, BlursAllButOneBrightFrame) {
    CaptureSettings settings = burst(6);
    // Two stops less are a quarter of the exposure, which fits the limit of 10 / 4 = 2.5 for this
    // frame's blur.
    settings.exposures[0].ev = -2;
    settings.blur = 10;
    const SimulatedCapture capture = simulate(street_scene(256, 192), settings);
    EXPECT_LE(capture.blur(0), 2.5f);
    int steady = 0;
    for (int i = 1; i < 6; ++i) {
        steady += capture.blur(i) == 0;
        if (capture.blur(i) > 0) {
            EXPECT_NEAR(capture.blur(i), 6.5f, 3.6f) << i;
        }
    }
    EXPECT_EQ(steady, 1);
}

TEST(Simulator, GivesEveryColourItsBlackLevel) {
    CaptureSettings settings = steady({{}});
    settings.black_levels = {64, 65.5f, 66, 100};
    settings.depth = 12;
    SimulatedCapture capture = simulate(flat_scene(64, 64, {0, 0, 0}), settings);
    const _tag_RAWImage frame = capture.records()[0];
    for (std::size_t i = 0; i < 4; ++i) {
        // The record counts in steps of 12 bits, four to one of 10 bits, so 65.5 becomes 262.
        EXPECT_EQ(frame.black_level[i], std::lround(4 * settings.black_levels[i]));
        // Without light only black level and noise are left, and the mean of 32 * 32 = 1024
        // samples of one position takes out most of the noise.
        double mean = 0;
        for (int y = 0; y < 64; y += 2)
            for (int x = 0; x < 64; x += 2)
                mean += frame.view().at(x + static_cast<int>(i) % 2, y + static_cast<int>(i) / 2) / 1024.0;
        EXPECT_NEAR(mean, frame.black_level[i], 2) << i;
    }
}

TEST(Simulator, PassersByCoverTheirShare) {
    for (const float share : {0.03f, 0.1f, 0.3f}) {
        Scene scene = flat_scene(640, 480, {0.2f, 0.2f, 0.2f});
        scene.movers = passers_by(scene, share);
        const SimulatedCapture capture = simulate(scene, steady({{}}));
        // A share of 0.1 is 30720 pixels, of which the mask may hold about 23040 to 38400.
        EXPECT_NEAR(cv::countNonZero(capture.moving(0, 0)) / (640 * 480 * share), 1, 0.25) << share;
    }
}

TEST(Simulator, PutsColoursWhereTheBayerOrderSays) {
    for (int order = ZBP_RGGB; order <= ZBP_BGGR; ++order) {
        CaptureSettings settings = steady({{}});
        settings.bayer = order;
        settings.noise = 0;
        settings.padding = 5;
        settings.white_balance = {2, 1, 1.5f};
        SimulatedCapture capture = simulate(flat_scene(64, 64, {0.8f, 0.1f, 0.3f}), settings);
        const _tag_RAWImage frame = capture.records()[0];
        // The sensor sees the light before white balance, so each colour is divided by its gain:
        // 0.8 / 2, 0.1 / 1 and 0.3 / 1.5.
        const float raw[3] = {0.4f, 0.1f, 0.2f};
        const std::array<float, 4> expected = bayer_spread(raw, order);
        for (int position = 0; position < 4; ++position) {
            // The cell has to begin at an even column and row, or the four positions would be
            // swapped.
            const int sample = frame.view().at(2 + position % 2, 4 + position / 2);
            EXPECT_NEAR(sample, 64 + 959 * expected[static_cast<std::size_t>(position)], 1) << order << " " << position;
        }
        // The step counts bytes: two for each of the 64 samples and 5 padding samples of a row,
        // 138 in all.
        EXPECT_EQ(frame.step, 2 * (64 + 5));
        EXPECT_EQ(frame.awb_gain[0], 2);
        EXPECT_EQ(frame.awb_gain[2], 1.5f);
    }
}

TEST(Simulator, TablesUndoTheLens) {
    CaptureSettings settings = steady({{}});
    settings.falloff = 1;
    settings.noise = 0;
    settings.depth = 14;
    SimulatedCapture capture = simulate(flat_scene(1600, 1200, {0.5f, 0.5f, 0.5f}), settings);
    const _tag_RAWImage frame = capture.records()[0];
    const _tag_KEL_LenshadingTable table = capture.lens_shading();
    for (int row = 0; row < 12; ++row)
        for (int column = 0; column < 16; ++column)
            for (int position = 0; position < 4; ++position) {
                // The tables are ordered by channel and not by place in the cell, so the Bayer
                // order decides which one applies.
                const int channel = bayer_channels(frame.bayer)[static_cast<std::size_t>(position)];
                // Table points lie 100 pixels apart, 17 to a row, so these samples sit right on
                // them and need no interpolation. Black is 64 * 16 = 1024 at 14 bits.
                const double sample = frame.view().at(100 * column + position % 2, 100 * row + position / 2) - 1024;
                const double light = sample * table.table[channel][17 * row + column] / (16383 - 1024);
                ASSERT_NEAR(light, 0.5, 0.005) << row << " " << column << " " << position;
            }
}

// A lamp on a dark wall is where the true geometry says, in every frame.
TEST(Simulator, KnowsHowTheHandShook) {
    constexpr int kX = 300, kY = 140;
    Scene scene = flat_scene(512, 384, {0.02f, 0.02f, 0.02f});
    // The lamp is a Gaussian with a deviation of 3 pixels, cut off at 12.
    for (cv::Mat& plane : scene.light)
        for (int y = -12; y <= 12; ++y)
            for (int x = -12; x <= 12; ++x)
                plane.at<float>(Scene::kMargin + kY + y, Scene::kMargin + kX + x) +=
                    0.9f * std::exp(-static_cast<float>(x * x + y * y) / 18);
    CaptureSettings settings = steady({{}, {}, {}, {}});
    settings.shake = 12;
    settings.turn = 0.5f;
    SimulatedCapture capture = simulate(scene, settings);
    const auto lamp = [&](int frame) {
        const cv::Mat samples = as_mat(capture.records()[static_cast<std::size_t>(frame)]);
        cv::Vec3d sum = {0, 0, 0};
        for (int y = 0; y < samples.rows; ++y)
            for (int x = 0; x < samples.cols; ++x) {
                // The wall is near 83 and the lamp's peak near 946, so taking off 250 leaves the
                // lamp alone to decide the weighted mean.
                const double light = samples.at<std::uint16_t>(y, x) - 250;
                if (light > 0) sum += cv::Vec3d(x, y, 1) * light;
            }
        // The third component is the sum of the weights. Dividing by it leaves (x, y, 1), ready to
        // be multiplied by a homography.
        return sum / sum[2];
    };
    const cv::Vec3d first = lamp(0);
    double furthest = 0;
    for (int frame = 1; frame < 4; ++frame) {
        cv::Vec3d expected = capture.homography(0, frame) * first;
        expected /= expected[2];
        EXPECT_LT(cv::norm(lamp(frame) - expected), 0.3) << frame;
        furthest = std::max(furthest, cv::norm(lamp(frame) - first));
    }
    // A hand that held still could pass the loop as well, so at least one frame must have moved by
    // more than 5 pixels.
    EXPECT_GT(furthest, 5);
}

TEST(Simulator, MarksWhatMoves) {
    Scene scene = flat_scene(640, 480, {0.3f, 0.3f, 0.3f});
    const CaptureSettings settings = steady({{}, {}, {}, {}});
    // This runs before the scene gets its movers and with the same settings, so the movers alone
    // make the difference between the captures.
    SimulatedCapture still = simulate(scene, settings);
    scene.movers = {walking_figure(scene), moving_lamp(scene)};
    SimulatedCapture busy = simulate(scene, settings);
    // Frame 0 counts as well as frame 3, because a mover also changes the place it has left.
    cv::Mat changed =
        (cv::abs(busy.truth(3) - still.truth(3)) > 0.02f) | (cv::abs(busy.truth(0) - still.truth(0)) > 0.02f);
    const cv::Mat mask = busy.moving(3, 0);
    const int marked = cv::countNonZero(mask), real = cv::countNonZero(changed);
    EXPECT_GT(real, 5000);
    // Missed pixels weigh more than extra ones: of 5001 changed pixels at most 24 may go unmarked,
    // while the mask may be almost a fifth larger than the change.
    EXPECT_LT(cv::countNonZero(changed & ~mask), real / 200);
    EXPECT_LT(marked, real * 1.2); // soft edges differ by less
    EXPECT_EQ(cv::countNonZero(still.moving(3, 0)), 0);
}

TEST(Simulator, RepeatsItself) {
    const Scene scene = street_scene(256, 192);
    CaptureSettings settings;
    const SimulatedCapture first = simulate(scene, settings), again = simulate(scene, settings);
    settings.seed = 2;
    const SimulatedCapture other = simulate(scene, settings);
    // Each frame is compared by itself, so one that ignored the seed would be noticed.
    for (std::size_t i = 0; i < first.frames.size(); ++i) {
        EXPECT_EQ(first.frames[i].samples, again.frames[i].samples);
        EXPECT_NE(first.frames[i].samples, other.frames[i].samples);
    }
}

} // namespace
} // namespace nyxe::sim
