// Finds strongly red lights that are not clipped, such as tail lights and neon signs, which a fusion of exposures would
// leave dark or washed out.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

// For BGR thumbnails of at least three aligned exposures, the reference last: 0 outside the red areas, and inside how
// strong the red is to be (CV_8UC1). Fewer exposures give 0 everywhere. `valid` is the part that exposure 0 covers.
cv::Mat calc_red_area(const std::vector<cv::Mat>& thumbs, const __tag_rect& valid, const cv::Mat& bright_ghost_mask);

} // namespace nyxe
