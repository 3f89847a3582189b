// How the exposures differ from the reference.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/align/align_exposures.h"

namespace nyxe {

// The largest difference of any exposure from the reference, the last one, in gray levels: a thumbnail of this size.
// Noise cancels out before the sign does, and what is left of it doesn't count; the plain method takes all differences.
cv::Mat compare_exposures(const std::vector<AlignedExposure>& exposures, cv::Size size, Method method);

} // namespace nyxe
