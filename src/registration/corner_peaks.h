// Corner points by their product of gradients: the strongest of their surroundings, placed to a part of a pixel.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

namespace nyxe::registration {

// Strongest first, `most` of them at most, spread over the 8-bit image. None when there are hardly any.
std::vector<cv::Point2f> lumfa_select_corners(const cv::Mat& image, int most);

} // namespace nyxe::registration
