// The part of a picture that another one, seen through a perspective map, covers.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "nyxe/nyxe.h"

namespace nyxe {

// The part of the warped image that is covered when an image of `size` is read through `homography`. Bilinear reading
// needs a right and a lower neighbour, so the image's last column and row don't count. The map is followed along the
// sides of blocks, so a few pixels that would be covered may be left out.
__tag_rect get_warp_croprect(const Homography& homography, cv::Size size);

// Marks points in an 8-bit picture by white squares of 3 x 3 pixels, for who wants to see where corners were found.
void MarkPointsU8(cv::Mat& picture, const std::vector<cv::Point2f>& points);

} // namespace nyxe
