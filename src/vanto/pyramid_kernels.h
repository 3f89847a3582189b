// The narrow kernels that VANTO's tone stage makes its image pyramids with. Both work on CV_16SC1.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe::vanto {

// Half the size, rounded up: weights 1 2 1 each way around every second pixel.
cv::Mat PyramidReduceS16(const cv::Mat& image);

// Back to `size`: what lies between the pixels of the small image gets their mean.
cv::Mat PyramidExpandS16(const cv::Mat& image, cv::Size size);

} // namespace nyxe::vanto
