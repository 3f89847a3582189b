// The smallest or largest sample of the surroundings of each one.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// Over (2 * radii.width + 1) x (2 * radii.height + 1) samples of the same channel, as far as they lie in the image.
// With a radius of 0 it only copies; one below 0 leaves that direction alone. `source` and `result` may be one.
void minMaxFilter(const cv::Mat& source, cv::Mat& result, cv::Size radii, bool smallest);

} // namespace nyxe
