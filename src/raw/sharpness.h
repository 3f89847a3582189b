// How sharp a picture is, compared with others of the same scene.
#pragma once

#include <cstdint>

#include <opencv2/core.hpp>

namespace nyxe {

// Of a part of an 8-bit gray image that ends one pixel before its right and lower edge.
std::int64_t sharpness(const cv::Mat& gray, const cv::Rect& region);

} // namespace nyxe
