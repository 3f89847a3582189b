// How much each exposure counts at a pixel: most where it is well exposed and shows what the reference shows.
#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

constexpr std::size_t kFusedExposures = 4;
constexpr std::size_t kReference = 2; // its place among them

struct FusionSettings {
    // CV_8UC1 with soft edges, of the exposures' size: where the two darker exposures show something else than the
    // reference, and the bright things among it, which come from the second exposure.
    cv::Mat base_ghost, hl_ghost;
    cv::Mat people = {};                                                // likewise, of any size; may be empty
    bool use_portrait = false;                                          // people come from the reference
    std::array<int, kFusedExposures> mid_values = {160, 154, 148, 128}; // the 8-bit luma that suits each exposure best
    int centre = 0; // 8-bit brightness from which on pixels take the full compression of the blend
};

// `lumas` are those of the darkest exposure, of one in the middle, of the reference and of one that is brighter yet:
// CV_16SC1 of one size, 14 bits. Gives one plane each of the same kind, whose sum at a pixel is 16383 up to rounding.
std::vector<cv::Mat> calc_fusion_mask(const std::vector<cv::Mat>& lumas, const FusionSettings& settings);

} // namespace nyxe
