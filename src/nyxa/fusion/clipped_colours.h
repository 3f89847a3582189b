// Gives things that moved, and are overexposed in the brighter exposure, their light and colour back.
#pragma once

#include <opencv2/core.hpp>

#include "nyxa/fusion/exposure_blend.h"

namespace nyxe {

// Where something moved, the darker exposure shows something else, and what clips in one or two colours alone would get
// a wrong hue: skin turns green. But the same thing is somewhere near in the darker exposure: it looks alike once it is
// clipped in the same way. `mixed` (CV_32SC1) holds both on their common scale, `ghosts` is a thumbnail, 0 where
// nothing moved.
void restore_clipped_colours(const Exposure& darker, const Exposure& brighter, const cv::Mat& ghosts, int bayer,
                             cv::Mat& mixed);

} // namespace nyxe
