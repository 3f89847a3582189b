// Finds who passes before a scene.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/align/align_exposures.h"

namespace nyxe {

// What hides the scene in one shot and not in the next, whole: of slow people in plain clothes hardly more than their
// rims differ between the exposures. 0 or 255 (CV_8UC1), thumbnail size. The reference is the last exposure.
cv::Mat find_passing(const std::vector<AlignedExposure>& exposures);

} // namespace nyxe
