// The camera's own movement between two frames of a burst. In dark places, where patches show little but noise, it is
// the best guess of their motion.
#pragma once

#include <optional>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "burst/patch_grid.h"
#include "registration/registration.h"

namespace nyxe::burst {

class GlobalMotion {
public:
    // `luminance` is that of the reference, as for the search of patches.
    explicit GlobalMotion(const cv::Mat& luminance);

    // The map from the reference's luminance image to that of the frame, or nothing when noise could look like that.
    std::optional<Homography> to(const cv::Mat& luminance) const;

private:
    Registration registration_;
};

// Luminance as the eye sees it, 8-bit.
cv::Mat display_gray(const cv::Mat& luminance);

// The motion of a patch at (x, y) under the map.
Offset patch_motion(const Homography& map, int x, int y);

} // namespace nyxe::burst
