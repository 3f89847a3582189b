// Smoothing along the edges of a guide, with the last step left to the caller: the smoothed value is a * guide + b.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

struct GuidedCoefficients {
    cv::Mat a; // CV_32FC1
    cv::Mat b;
};

// For two 8-bit images of one size, over windows of 2 `radius` + 1 pixels; edge pixels are repeated beyond the border.
// `eps` is the variance of the guide below which an area counts as flat.
GuidedCoefficients guided_filter_coeffs(const cv::Mat& guide, const cv::Mat& input, int radius, float eps);

} // namespace nyxe
