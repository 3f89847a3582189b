// Brings two gray images to one brightness before they are aligned.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// Remaps the 8-bit image so that its histogram follows that of `reference`.
void calcHistMatchLut(cv::Mat& image, const cv::Mat& reference);

} // namespace nyxe
