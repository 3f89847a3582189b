// The plain merge of the GPU against the same arithmetic on the processor, and against shares worked out by hand.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <tuple>

#include "plexo/gpu_merge.h"
#include "plexo/plain_mean.h"
#include "plexo/weight.h"

namespace {

using namespace nyxe;
using namespace nyxe::plexo;

// Both are even, as halfRows and halfCols need, but the halves, 35 and 67, are odd, so the
// half-size planes end off any round size too.
constexpr int kRows = 70, kCols = 134; // no multiple of 4 or 8
constexpr int kWhite = 1023, kBlack = 100;

cv::Mat random_image(int rows, int cols, int type, double low, double high) {
    cv::Mat image(rows, cols, type);
    cv::randu(image, low, high);
    return image;
}

// Y, U and V, with a colour too bright, one below black and one darker than the picture's own black.
cv::Mat random_colours() {
    // One channel holds Y, U and V side by side, so a rectangle 3 wide covers one pixel: the one
    // at 30 is pixel 10, the one at 60 pixel 20. Its x must stay a multiple of 3, or the patch
    // would split two pixels.
    cv::Mat image = random_image(kRows, 3 * kCols, CV_16SC1, 800, 2000);
    image(cv::Rect(0, 0, 3, 5)).setTo(16383);
    image(cv::Rect(30, 20, 3, 5)).setTo(-700);
    image(cv::Rect(60, 20, 3, 5)).setTo(-9000);
    return image;
}

// One of `values` between the four pixels around a place.
float between(const cv::Mat& image, int values, int value, float x, float y) {
    // Stopping one short of the last column keeps left + 1 inside. At x = 133 of 134 columns left
    // is 132 and right is 1, so the last pixel counts whole. The place must not be negative, which
    // both callers see to.
    const int left = std::min(static_cast<int>(x), image.cols / values - 2);
    const int top = std::min(static_cast<int>(y), image.rows - 2);
    const auto at = [&](int column, int row) {
        return static_cast<float>(image.at<std::int16_t>(row, column * values + value));
    };
    const float right = x - static_cast<float>(left), below = y - static_cast<float>(top);
    return (1 - below) * ((1 - right) * at(left, top) + right * at(left + 1, top)) +
           below * ((1 - right) * at(left, top + 1) + right * at(left + 1, top + 1));
}

// Places outside are clamped to the edge, so the divisor stays 49 everywhere. In a corner the
// corner pixel alone counts 4 * 4 = 16 times.
template <class Value> float mean_of_window(int x, int y, Value value) {
    float sum = 0;
    for (int row = y - 3; row <= y + 3; ++row)
        for (int column = x - 3; column <= x + 3; ++column)
            sum += value(std::clamp(column, 0, kCols / 2 - 1), std::clamp(row, 0, kRows / 2 - 1));
    return sum / 49;
}

// The expected result, worked out on the processor. lum and flow have half the size of colours,
// and flow is measured in pixels of that half size.
struct Burst {
    cv::Mat lum[2], colours[2]; // of the reference and of a frame
    cv::Mat flow;

    float squared_difference(int x, int y) const {
        const auto& move = flow.at<cv::Vec2f>(y, x);
        const float to_x = static_cast<float>(x) + move[0], to_y = static_cast<float>(y) + move[1];
        // A place that leaves the frame counts as utterly different. Even one of the 49 in a
        // window adds 2047 * 2047 / 49, about 85500, to the mean, so with a noise of 6300 the
        // weight falls below 0.07.
        if (to_x < 0 || to_y < 0 || to_x > kCols / 2 - 1 || to_y > kRows / 2 - 1) return 2047 * 2047;
        const float apart = between(lum[1], 1, 0, to_x, to_y) - lum[0].at<std::int16_t>(y, x);
        return apart * apart;
    }

    // The share of the difference that noise can explain. At a light of 300 the test's tuning
    // gives a noise of 20 * 300 + 300 = 6300; if the frames differ by 100 throughout the window,
    // the weight is 6300 / (6300 + 10000) = 0.39.
    float weight(int x, int y, const plexo_tuning& tuning) const {
        const float light =
            mean_of_window(x, y, [&](int column, int row) { return lum[0].at<std::int16_t>(row, column); });
        const float noise = tuning.noiseA * light + tuning.noiseB;
        return noise /
               (noise + mean_of_window(x, y, [&](int column, int row) { return squared_difference(column, row); }));
    }

    // Of the reference and the frame, which was added twice.
    cv::Vec3f mean(int x, int y, float weight) const {
        const auto& move = flow.at<cv::Vec2f>(y / 2, x / 2);
        // The flow is doubled to full-size pixels. Unlike in squared_difference, a place outside
        // is moved to the edge here, because the weight has already turned such places down.
        const float to_x = std::clamp(static_cast<float>(x) + 2 * move[0], 0.0f, kCols - 1.0f);
        const float to_y = std::clamp(static_cast<float>(y) + 2 * move[1], 0.0f, kRows - 1.0f);
        cv::Vec3f mean;
        for (int i = 0; i < 3; ++i) {
            // The frame counts by its weight and the reference fills up the rest, so this equals
            // (own + 2 * (weight * other + (1 - weight) * own)) / 3. With own 900, other 1200 and
            // a weight of 0.5 that is 1000.
            const float own = colours[0].at<std::int16_t>(y, 3 * x + i);
            mean[i] = own + 2 * weight * (between(colours[1], 3, i, to_x, to_y) - own) / 3;
        }
        return mean;
    }
};

int sample_of(float colour) {
    // Clamping comes before black is added, so colours below black survive down to 0. -700 becomes
    // -44 and then 56, -9000 stops at -100 and gives 0, and 16383 gives 1123.
    return static_cast<int>(std::lround(std::clamp(colour * kWhite / 16383, -1.0f * kBlack, 1.0f * kWhite))) + kBlack;
}

TEST(PlainGpuMerge, AddsWhatNoiseExplains) {
    const auto env = OclEnv::OclEnvCreate();
    ASSERT_NE(env, nullptr);
    const auto upload = [&](const cv::Mat& image, Elem element) {
        const OclMem memory = OclMem::OclMemCreate(*env, image.rows, image.cols * image.channels(), element);
        memory.OclMemWrite(*env, image.data, image.step);
        return memory;
    };
    plexo_tuning tuning;
    tuning.rows = kRows;
    tuning.cols = kCols;
    tuning.halfRows = kRows / 2;
    tuning.halfCols = kCols / 2;
    tuning.plain = true;
    tuning.noiseA = 20;
    tuning.noiseB = 300;

    Burst burst;
    // A fixed state makes the run repeatable. The images are drawn from it in turn, so a change in
    // their order or size changes all that follow, and with them the least and greatest weights
    // checked at the end.
    cv::theRNG().state = 5;
    for (cv::Mat& lum : burst.lum) lum = random_image(kRows / 2, kCols / 2, CV_16SC1, 100, 500);
    // The rectangle is a view into lum[1], so the addition reaches the image itself. A shift of
    // 300 squares to 90000, far above the noise, and drives the weights there towards 0.
    burst.lum[1](cv::Rect(0, 0, 20, 20)) += 300; // something that moved
    for (cv::Mat& colours : burst.colours) colours = random_colours();
    burst.flow = random_image(kRows / 2, kCols / 2, CV_32FC2, -3, 3); // out of the frame here and there

    SpareMemory none;
    FrameWeight weights(*env, tuning, none);
    PlainMean mean(*env, kRows, kCols);
    OclMem yuv = upload(burst.colours[0], Elem::kI16);
    const Reference reference = {{}, upload(burst.lum[0], Elem::kI16), {}};
    const OclMem flow = upload(burst.flow, Elem::kF32);
    mean.Fusion_1_kernel_ocl(yuv);
    // Adding the same frame twice tests the summing as well as a single step; the 2 and the 3 in
    // Burst::mean stand for these two rounds and the reference.
    for (int i = 0; i < 2; ++i) {
        const Frame frame = {upload(burst.lum[1], Elem::kI16), upload(burst.colours[1], Elem::kI16)};
        mean.Fusion_25_kernel_ocl(frame.yuv, flow, weights.warp_diff_kernel_ocl(frame, reference, flow));
    }
    const OclMem output = yuv.viewed_as(*env, kRows, 3 * kCols, Elem::kU16);
    mean.OclNormalize(output, kWhite, kBlack);
    cv::Mat found(kRows, 3 * kCols, CV_16UC1);
    output.OclMemRead(*env, found.data, found.step);
    ASSERT_EQ(env->status(), CL_SUCCESS);

    float least = 1, most = 0;
    for (int y = 0; y < kRows; ++y)
        for (int x = 0; x < kCols; ++x) {
            // The four pixels of a 2 by 2 cell share one weight, as it is worked out at half size.
            const float weight = burst.weight(x / 2, y / 2, tuning);
            least = std::min(least, weight);
            most = std::max(most, weight);
            const cv::Vec3f yuv_mean = burst.mean(x, y, weight);
            const float luma = yuv_mean[0], u = yuv_mean[1], v = yuv_mean[2];
            // In the order B, G, R. For luma, u and v of 1000 each the colours are 2772, -58 and
            // 2402, which become the samples 273, 96 and 250.
            const int expected[3] = {sample_of(luma + 1.772f * u), sample_of(luma - 0.344136f * u - 0.714136f * v),
                                     sample_of(luma + 1.402f * v)};
            for (int i = 0; i < 3; ++i)
                ASSERT_NEAR(found.at<std::uint16_t>(y, 3 * x + i), expected[i], 1) << x << ", " << y << ": " << i;
        }
    EXPECT_LT(least, 0.05); // the fixture has all kinds of places
    EXPECT_GT(most, 0.2);
}

// Two flat frames that differ: by the sensor's noise model, so much of the second one counts.
TEST(PlainGpuMerge, KnowsTheSensorsNoise) {
    GpuEngine gpu;
    ASSERT_EQ(gpu.result, 0);
    sim::CaptureSettings settings = sim::burst(2, true);
    // Without falloff and with equal white balance gains, no correction tilts the flat frames or
    // sets their colours apart.
    settings.falloff = 0;
    settings.white_balance = {1, 1, 1};
    for (const auto& [own, other, gain, share] :
         {std::tuple{3200, 4000, 16.0f, 0.398f}, {3200, 4000, 4.0f, 0.140f}, {800, 1200, 16.0f, 0.418f}}) {
        settings.sensor_gain = gain;
        tools::Capture capture = sim::simulate(sim::room_scene(640, 528), settings);
        // Only the settings and records of the simulation matter here; its samples are replaced by
        // one value for each frame.
        std::ranges::fill(capture.frames[0].samples, own);
        std::ranges::fill(capture.frames[1].samples, other);
        const Merged merged = merge(gpu.engine, capture, 1, 0, Method::kPlain);
        ASSERT_EQ(merged.result, 0);
        const double mean = cv::mean(merged.output(cv::Rect(300, 200, 64, 64)))[0];
        // The mean of two frames lies at own + share * (other - own) / 2, which is solved for the
        // share. From 3200 to 4000 a share of 0.398 means 3359.2, and the tolerance of 0.005 is 2
        // sample values.
        EXPECT_NEAR(2 * (mean - own) / (other - own), share, 0.005) << own << ", " << other << " at gain " << gain;
    }
}

} // namespace
