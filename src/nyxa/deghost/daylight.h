// A night as a photograph by day would show it: what a network knows that has seen photographs by day alone.
#pragma once

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

// A BGR picture (CV_8UC3), one pixel for 4 x 4 samples of the frame, whose black lies at 0.
cv::Mat develop_by_day(const _tag_RAWImage& frame);

} // namespace nyxe
