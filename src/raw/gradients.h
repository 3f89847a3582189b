// How sharp a small gray image is, by its contrast from pixel to pixel.
#pragma once

#include <cstdint>

#include <opencv2/core.hpp>

namespace nyxe {

// The sum of all gradients in the region, and once more that of the strongest twentieth: edges say more than noise. Its
// pixels need one to the right and one below them.
std::uint32_t roi_sharpness(const cv::Mat& gray, const cv::Rect& region);

// The middle of a picture, without the outer fifths.
cv::Rect central_region(cv::Size picture);

} // namespace nyxe
