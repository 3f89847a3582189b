// Resamples an image at sub-pixel positions.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// Bilinear sampling of a CV_8UC1 image at (mapX, mapY), CV_32FC1 maps of its size with coordinates inside the image.
// `src` and `dst` may be one matrix.
void warpBilinear(const cv::Mat& src, cv::Mat& dst, const cv::Mat& mapX, const cv::Mat& mapY);

} // namespace nyxe
