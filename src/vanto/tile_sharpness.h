// The hand blurs every frame in a way of its own, so what counts in the merge is also how sharp a frame is.
#pragma once

#include <opencv2/core.hpp>

#include "vanto/tile_weights.h"

namespace nyxe::vanto {

// How sharp each block of a tile is, CV_8UC1.
cv::Mat sharpness_of(const FrameTile& tile, const RawLayout& layout);

// Frames count up to 1.2 times as much where they are sharper than the reference, and down to 0.8 times where they are
// less so.
void favour_sharp_frames(const cv::Mat& sharpness, const cv::Mat& reference, BlockPlane& weights);

} // namespace nyxe::vanto
