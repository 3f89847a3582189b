// Small operations around the alignment of two gray images.
#pragma once

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "nyxe/nyxe.h"

namespace nyxe {

// Remaps the 8-bit image so that its histogram follows that of `reference`.
void calcHistMatchLut(cv::Mat& image, const cv::Mat& reference);

// The part of the warped image that is covered when an image of `size` is read through `homography`. Bilinear reading
// needs a right and a lower neighbour, so the last column and row never count.
__tag_rect get_warp_croprect(const Homography& homography, cv::Size size);

} // namespace nyxe
