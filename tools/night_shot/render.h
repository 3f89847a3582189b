// Develops Bayer frames into pictures to look at, all in the same way.
#pragma once

#include <opencv2/core.hpp>

#include "base/records.h"
#include "capture/capture.h"

namespace nyxe::tools {

// A frame as the library puts out its own: black level 0, lens shading and digital gain applied. Changes its samples.
void correct_single_frame(_tag_RAWImage& frame, const _tag_KEL_LenshadingTable& lens);

// White balance, demosaicing and gamma. `raw` is CV_16UC1 with black at 0 and white at the top of `depth` bits; the
// result is 8-bit BGR.
cv::Mat develop(const cv::Mat& raw, int depth, int bayer, const float* wb_gains);

} // namespace nyxe::tools
