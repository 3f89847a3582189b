// How sharp frames of one scene are beside each other, place by place: blur takes away gradients. A merge gives more
// weight to the frame that shows more of them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include <opencv2/core.hpp>

#include "base/view.h"

namespace nyxe::raw {

// Samples of 14 bits as a display shows them.
struct ToneGuide {
    int black = 0;                             // in the frames' own depth; the same for all positions
    std::array<float, 4> gains = {1, 1, 1, 1}; // white balance, by position in the Bayer cell
    std::array<std::uint8_t, 1024> curve = {}; // by the upper 10 bits
};

// How a sample of 14 bits looks.
int tone_of(int sample, const ToneGuide& tone, std::size_t position);

// One gray value for each Bayer cell, CV_8UC1: its greens, each the mean of 3 x 3 samples. `bayer` is a
// _tag_KEL_BAYER_ORDER.
cv::Mat BuildGreenBoxGuide(View<const std::uint16_t> samples, const ToneGuide& tone, int bayer);

// How steep an image of CV_8UC1 is. Its border is as steep as what lies beside it.
cv::Mat SobelMagnitude(const cv::Mat& image);

cv::Mat Blur5x5Binomial(const cv::Mat& image);

constexpr int kSameSharpness = 128;

// For each block of 2 x 2 cells, CV_8UC1, how sharp a guide is.
cv::Mat block_sharpness(const cv::Mat& guide);

// The same beside the reference: kSameSharpness where both are alike or the reference shows nothing, and from 0.8 to
// 1.2 times as much elsewhere.
cv::Mat BuildSharpnessRatioMap(const cv::Mat& sharpness, const cv::Mat& reference);

} // namespace nyxe::raw
