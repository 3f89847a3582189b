// A night as photographs by day would show it: what a network knows that has seen photographs by day alone.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

// Two BGR pictures (CV_8UC3), one pixel for 4 x 4 samples of the frame, whose black lies at 0. In the first, lamps and
// all near them are white. The second is flatter and has more of the shadows and of what is lit.
std::vector<cv::Mat> develop_by_day(const _tag_RAWImage& frame);

} // namespace nyxe
