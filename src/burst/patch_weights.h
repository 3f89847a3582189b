// How far each patch of each frame can be trusted.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/view.h"
#include "burst/patch_grid.h"

namespace nyxe::burst {

// The variance of a luminance value m of 0..1023 that counts as noise: slope * m + offset.
struct NoiseModel {
    float slope;
    float offset;
};

// A frame on its way into the reference.
struct Candidate {
    cv::Mat luminance;                // CV_16SC1, one value for each Bayer cell
    View<const std::int16_t> samples; // the normalised Bayer samples
    MotionField motion;
    std::vector<float> weights; // for each patch
};

// Sets the weights by how well the patches agree with the reference in luminance: 1 within the noise that the burst
// itself shows, near 0 where something moved. The noise model says how much more than that may pass.
void weigh_by_luminance(const cv::Mat& reference, const NoiseModel& noise, std::vector<Candidate>& candidates);

// Lowers them to what the colour that agrees least deserves.
void weigh_by_colour(View<const std::int16_t> reference, const NoiseModel& noise, std::vector<Candidate>& candidates);

// The variance of a sample whose mean is `mean` (0..16383) that counts as noise.
inline float sample_variance(const NoiseModel& noise, float mean) {
    // The scale of the offset is that between the variances of 14 and 10 bits. Applied to the slope as well it makes
    // the colours of bright patches lenient, which they need: their noise is amplified by white balance.
    constexpr float kScale = 256.46945f;
    return kScale * (noise.slope * mean + noise.offset);
}

} // namespace nyxe::burst
