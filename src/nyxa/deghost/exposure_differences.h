// How the exposures differ from the reference beyond their noise.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/align/align_exposures.h"

namespace nyxe {

// The largest difference of any exposure from the reference, the last one, in gray levels: a thumbnail of this size.
cv::Mat compare_exposures(const std::vector<AlignedExposure>& exposures, cv::Size size);

} // namespace nyxe
