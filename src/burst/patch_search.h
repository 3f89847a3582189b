// Fine motion: from tiles to the overlapping patches that are merged.
#pragma once

#include <optional>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "burst/patch_grid.h"

namespace nyxe::burst {

// Starts every patch with the motion of the tile it lies in, lets neighbours exchange their motion and refines it by
// one pixel. `tile` is the side of the tiles, `tiles` how many there are in a row and a column. `camera` is the
// camera's movement, if it is known.
MotionField search_patches(const MotionField& tile_motion, int tile, cv::Size tiles, const cv::Mat& reference,
                           const cv::Mat& frame, const std::optional<Homography>& camera);

// Takes what fits best, whatever the camera and the neighbours do. Patches that lie in two tiles begin without motion.
MotionField search_patches_plainly(const MotionField& tile_motion, int tile, cv::Size tiles, const cv::Mat& reference,
                                   const cv::Mat& frame);

} // namespace nyxe::burst
