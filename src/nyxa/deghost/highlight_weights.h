// How much each exposure may contribute to each place of the fused picture: nothing where it is clipped, and only one
// exposure where something moved.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/align/align_exposures.h"
#include "nyxa/deghost/ghost_area.h"

namespace nyxe {

// One 8-bit map an exposure: 0..128, 128 = full weight against the next darker one. The map of the darkest exposure is
// 0 or 255. `reference_greens` is downsample4_G of the reference; the person under `portrait`, which may be empty,
// comes from the reference.
std::vector<cv::Mat> calc_hl_ghost_area(const std::vector<AlignedExposure>& exposures, const cv::Mat& reference_greens,
                                        const GhostMasks& masks, const cv::Mat& portrait);

// The mean of the greens of 4 x 4 samples on a 12-bit scale (CV_16UC1).
cv::Mat downsample4_G(const cv::Mat& frame, cv::Size size, int bayer, int bits);

} // namespace nyxe
