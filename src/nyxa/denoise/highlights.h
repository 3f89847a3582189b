// Where a darker exposure can show in the picture.
#pragma once

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

// The areas, kQuietnetArea samples each way, in which the reference comes near to clipping, and those around them: the
// hand may have moved, and blends are soft. CV_8UC1, 0 elsewhere; empty when there are none.
cv::Mat find_highlights(const _tag_RAWImage& reference);

} // namespace nyxe
