// The camera's own movement between two frames of a burst. In dark places, where patches show little but noise, it is
// the best guess of their motion.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "burst/patch_grid.h"
#include "registration/corner_motion.h"

namespace nyxe::burst {

// The maps from the first luminance image to each of the others, or nothing for those in which noise could look like
// that. The images are those in which patches are searched.
std::vector<std::optional<Homography>> camera_motion(const std::vector<cv::Mat>& luminance);

// The same by corners that are found again. `white` is the largest luminance.
std::vector<std::optional<Homography>> corner_motion(const std::vector<cv::Mat>& luminance, int white, CornerUser user);

// The motion of a patch at (x, y) under the map, exactly and in whole cells.
cv::Point2d exact_motion(const Homography& map, int x, int y);
Offset patch_motion(const Homography& map, int x, int y);

} // namespace nyxe::burst
