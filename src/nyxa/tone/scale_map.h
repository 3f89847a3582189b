// The plain way to the brightness of a toned picture (toned_picture.h): each 2 x 2 cell of the frame has a gain of its
// own. It keeps the contrast of the blended exposures everywhere, where a tone map (tone_map.h) has only slow changes
// from one side of the picture to the other; but their halos show, too.
#pragma once

#include <opencv2/core.hpp>

#include "nyxa/tone/toned_picture.h"

namespace nyxe {

// The gain of each cell, 1 or more (CV_32FC1), smoothed along the edges of `source`. That is a frame of wide range
// (wide_frame.h); the portrait mask is 8-bit, of any size, or empty.
cv::Mat find_scale_map(const cv::Mat& source, int bayer, const cv::Mat& portrait_mask, const ToneSettings& settings);

// `output` is a 16-bit matrix of the frame's size. Nothing gets less than the `least` gain.
void apply_scale_map(const cv::Mat& source, const cv::Mat& scale, float least, cv::Mat& output, int output_bits);

} // namespace nyxe
