// How a linear frame of wide range becomes an ordinary RAW frame in which lamps keep their shape and shadows open up.
// The look is worked out on a small copy, on several exposures made from it; any frame of the scene is then multiplied
// by a smooth gain, the same for all colours of a place (tone_map.h).
#pragma once

#include <opencv2/core.hpp>

#include "nyxa/tone/tone_map.h"
#include "nyxa/tone/toned_picture.h"

namespace nyxe {

// `source` is CV_32SC1 on an 18-bit scale. The portrait mask is 8-bit, of any size, or empty.
ToneMap Single_Raw_HDR(const cv::Mat& source, int bayer, const cv::Mat& portrait_mask, const ToneSettings& settings);

} // namespace nyxe
