// Where a darker exposure can show in the picture.
#pragma once

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

// The areas, kQuietnetArea samples each way, in which the reference comes near to clipping, those where the darker
// exposure has such lights, which may have moved, and those around them: blends are soft. CV_8UC1, 0 elsewhere; empty
// when the reference has none.
cv::Mat find_highlights(const _tag_RAWImage& reference, const _tag_RAWImage& darker);

} // namespace nyxe
