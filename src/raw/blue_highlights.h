// Bright blue lamps and signs, which displays show in a glaring blue that nobody saw.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// Both change a Bayer frame of `bits` significant bits in place. `thumbnail` is the frame's BGR thumbnail (CV_8UC3).

// Turns such lights toward what the sensor itself saw, and that toward gray.
void reduce_hl_blue(cv::Mat& frame, const cv::Mat& thumbnail, int bayer, int bits);

// Gives whatever is blue a warmer white balance.
void warm_blue(cv::Mat& frame, const cv::Mat& thumbnail, int bayer, int bits);

} // namespace nyxe
