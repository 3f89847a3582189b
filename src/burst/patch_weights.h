// How far each patch of each frame can be trusted.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "base/view.h"
#include "burst/patch_grid.h"
#include "burst/patch_trust.h"

namespace nyxe::burst {

// A frame on its way into the reference.
struct Candidate {
    cv::Mat luminance;                // CV_16SC1, one value for each Bayer cell
    View<const std::int16_t> samples; // the normalised Bayer samples
    MotionField motion;
    std::optional<Homography> camera; // its movement since the reference, where it's known
    std::vector<float> weights;       // for each patch
};

// Sets the weights by how well the patches agree with the reference in luminance: 1 within the noise that the burst
// itself shows, near 0 where something moved. The noise model says how much more than that may pass.
void weigh_by_luminance(const cv::Mat& reference, const NoiseModel& noise, std::vector<Candidate>& candidates);

// Lowers them to what the colour that agrees least deserves.
void weigh_by_colour(View<const std::int16_t> reference, const NoiseModel& noise, std::vector<Candidate>& candidates);

} // namespace nyxe::burst
