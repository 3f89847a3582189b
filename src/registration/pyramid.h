// Image pyramids of the tracker: 8-bit gray levels, each half the size of the one before, and their gradients.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

namespace nyxe::registration {

// The level below `image`, smoothed; odd last rows and columns are dropped.
cv::Mat downscale2x(const cv::Mat& image);

struct Gradients {
    cv::Mat x; // CV_8SC1, gray levels per pixel
    cv::Mat y;
};

Gradients calcGradientXY(const cv::Mat& image);

std::vector<cv::Mat> gray_pyramid(const cv::Mat& image, int levels);

} // namespace nyxe::registration
