// How the exposures differ from the reference beyond their noise.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/align/align_exposures.h"

namespace nyxe {

constexpr float kDarkestCompared = -3.5f; // stops; darker exposures are too noisy, and only their lights tell something

// The part of a picture of this size that the exposure shows, without its `rim` of so many pixels.
cv::Rect covered_part(const AlignedExposure& exposure, cv::Size size, int rim);

struct Differences {
    cv::Mat largest; // of any exposure from the reference, in gray levels
    cv::Mat faint;   // a mask
};

// For masks of this size. The reference is the last exposure.
Differences compare_exposures(const std::vector<AlignedExposure>& exposures, cv::Size size);

} // namespace nyxe
