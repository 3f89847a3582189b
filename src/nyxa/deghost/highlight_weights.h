// How much each exposure may contribute to each place of the fused picture: nothing where it is clipped, and only one
// exposure where something moved.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

struct ExposureThumbnails {
    const std::vector<cv::Mat>& grays; // aligned, at their own brightness, the reference last
    const std::vector<cv::Mat>& maxs;  // the brightest channel
    const cv::Mat& reference_greens;   // downsample4_G of the reference
};

struct GhostMasks {
    const cv::Mat& ghosts;
    const cv::Mat& bright_ghosts;
    const cv::Mat& portrait; // the person comes from the reference alone; may be empty
};

// One 8-bit map an exposure: 0..128, 128 = full weight against the next darker one. The map of the darkest exposure is
// 0 or 255.
std::vector<cv::Mat> calc_hl_ghost_area(const ExposureThumbnails& thumbnails, const GhostMasks& masks);

// The mean of the greens of 4 x 4 samples on a 12-bit scale (CV_16UC1).
cv::Mat downsample4_G(const cv::Mat& frame, cv::Size size, int bayer, int bits);

} // namespace nyxe
