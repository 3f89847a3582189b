// A small map of gains, applied to a whole frame.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// In place, on 16-bit samples. `gains` is CV_32FC1 and of any size; samples end at `white`.
void apply_gain_map(cv::Mat& frame, const cv::Mat& gains, float white);

} // namespace nyxe
