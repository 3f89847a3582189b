// Smoothing along the edges of a colour picture: a face ends where its colour does, be the wall behind it as bright.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe::vanto {

// In windows of 2 r + 1 pixels, `p` (CV_8UC1) becomes the linear function of the guide's three channels (CV_8UC3, same
// size) that comes closest to it. `eps` is the variance below which an area of the guide counts as flat.
void GuidedFilterColor(const cv::Mat& guide, cv::Mat& p, int r, float eps);

} // namespace nyxe::vanto
