#include "raw/noise_scale.h"

#include <cmath>

#include <gtest/gtest.h>

#include "raw/wavelet_denoise.h"

namespace nyxe::raw {

namespace {

constexpr int kWhite = (1 << 15) - 1;

// What a sensor makes of it: there is more noise in the light.
cv::Mat noisy(const cv::Mat& clean) {
    constexpr float kSlope = 20, kOffset = 900;
    cv::Mat deviation, noise(clean.size(), CV_32FC1), frame;
    cv::sqrt(clean * kSlope + kOffset, deviation);
    cv::theRNG().state = 7;
    cv::randn(noise, 0, 1);
    cv::Mat(clean + noise.mul(deviation)).convertTo(frame, CV_16UC1);
    return frame;
}

// Steps of brightness.
struct NoisySteps {
    cv::Mat clean = cv::Mat(512, 512, CV_32FC1);
    cv::Mat frame;

    NoisySteps() {
        for (int step = 0; step < 8; ++step) clean.rowRange(64 * step, 64 * (step + 1)) = 400 + 3000 * step;
        frame = noisy(clean);
    }
};

} // namespace

TEST(NoiseScale, FindsTheNoiseOfAFrame) {
    const NoisySteps steps;
    for (int position = 0; position < 4; ++position) {
        const SampleNoise noise = measure_noise(steps.frame, position, kWhite);
        for (const float sample : {1000.0f, 10000.0f, 20000.0f})
            EXPECT_NEAR(std::sqrt((noise.slope * sample + noise.offset) / (20 * sample + 900)), 1, 0.15) << sample;
    }
}

TEST(NoiseScale, LeadsBackToTheSample) {
    const SampleNoise noise = {20, 900};
    const NoiseScale scale(noise, kWhite, NoiseScale::largest_unit(noise, kWhite));
    for (int sample = 0; sample < kWhite - 10; sample += 97)
        EXPECT_NEAR(scale.back[scale.to[static_cast<std::size_t>(sample)]], sample + 5, 3); // 5: what smoothing takes
}

// One strength cleans dark and bright areas alike, and leaves their means alone.
TEST(WaveletDenoise, FollowsTheNoise) {
    const NoisySteps steps;
    cv::Mat frame = steps.frame.clone();
    wavelet_denoise_by_noise(frame, 3, 15);
    for (int step = 0; step < 8; ++step) {
        const cv::Range rows(64 * step + 20, 64 * step + 44);
        cv::Scalar mean, deviation, noisy_mean, noisy_deviation;
        cv::meanStdDev(frame.rowRange(rows), mean, deviation);
        cv::meanStdDev(steps.frame.rowRange(rows), noisy_mean, noisy_deviation);
        EXPECT_LT(deviation[0], 0.35 * noisy_deviation[0]) << step;
        EXPECT_NEAR(mean[0], noisy_mean[0], 10 + 0.002 * noisy_mean[0]) << step;
    }
}

// The darkest exposure of a night shows little but the moon, whose noise the black sky doesn't tell, and neither does a
// lamp that is clipped.
TEST(WaveletDenoise, CleansASmallMoonInABlackSky) {
    cv::Mat clean(1024, 1024, CV_32FC1, cv::Scalar(100));
    const cv::Rect moon(500, 300, 56, 56);
    clean(moon) = 8000;
    const cv::Mat frame = noisy(clean);
    frame(cv::Rect(100, 700, 64, 64)) = kWhite - 1; // as a frame of 14 bits ends
    cv::Mat smooth = frame.clone();
    wavelet_denoise_by_noise(smooth, 3, 15);
    const cv::Rect inside(512, 312, 32, 32);
    cv::Scalar mean, deviation, noisy_deviation;
    cv::meanStdDev(frame(inside), mean, noisy_deviation);
    cv::meanStdDev(smooth(inside), mean, deviation);
    EXPECT_LT(deviation[0], 0.35 * noisy_deviation[0]);
}

} // namespace nyxe::raw
