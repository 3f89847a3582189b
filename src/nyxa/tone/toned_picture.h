// How a linear frame of wide range should look, worked out on a smaller gray copy of it.
#pragma once

#include <array>

#include <opencv2/core.hpp>

#include "base/methods.h"

namespace nyxe {

struct ToneSettings {
    float range = 0;  // of the scene, in stops: how much brighter than the frame its shadows should come out
    int strength = 0; // of the local tone stage; below 1 skips it
    int contrast = 0;
    int protection_centre = 0; // 8-bit brightness from which on pixels take the blend's full compression
    float face_gamma = 1;      // lifts the mid-tones of faces; 1 for none
};

// The frame (wide_frame.h) in gray with at least that many columns, if it has so many cells: CV_32FC1, 1 = white.
cv::Mat small_luminance(const cv::Mat& frame, int bayer, int columns, Method method = Method::kBest);

// Of the exposures that are made from one frame, from the darkest to the brightest.
std::array<float, 5> exposure_gains(float range);

// The most that anything is brightened.
float most_gain(float range);

// Blends the exposures, and brings out contrast, shadows and faces: 10 bits, encoded, CV_16SC1. `base_offset` is that
// of Laplacianblending_1. The portrait mask is 8-bit, of any size, or empty. Each of tiles x tiles areas has a contrast
// of its own.
cv::Mat tone_picture(const cv::Mat& luminance, const cv::Mat& base_offset, const cv::Mat& portrait_mask,
                     const ToneSettings& settings, int tiles);

// For a frame of so many samples.
constexpr int contrast_tiles(std::size_t samples) { return samples < 100000000 ? 2 : 4; }

} // namespace nyxe
