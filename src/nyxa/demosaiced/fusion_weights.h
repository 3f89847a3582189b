// How much each real exposure counts at a pixel: most where it is well exposed and shows what the reference shows.
#pragma once

#include <cstddef>
#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

constexpr std::size_t kReference = 2; // its place among the exposures

// The masks are CV_8UC1 with soft edges, of any size.
struct FusionSettings {
    cv::Mat ghosts;           // where the darker exposures show something else: those lights come from the reference
    cv::Mat people = {};      // may be empty
    bool keep_people = false; // as the reference shows them
    bool high_gain = false;   // the darkest exposure is too noisy for all but the lights
    int centre = 0;           // 8-bit brightness from which on pixels take the full compression of the blend
};

// `lumas` are those of the darkest exposure, of one in the middle, of the reference and of one that is brighter yet:
// CV_16SC1 of one size, 14 bits. Gives one plane each of the same kind, whose sum at a pixel is 16383 up to rounding.
std::vector<cv::Mat> calc_fusion_mask(const std::vector<cv::Mat>& lumas, const FusionSettings& settings);

} // namespace nyxe
