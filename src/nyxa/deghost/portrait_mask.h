// Where the people of the scene are.
#pragma once

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

// Fills `mask` with 0..255, soft at the edges, for a BGR thumbnail of the scene. After a failure, whose code it
// returns, the mask is as before.
int get_portrait_mask(const cv::Mat& thumb, const faceInfo& faces, cv::Mat& mask);

} // namespace nyxe
