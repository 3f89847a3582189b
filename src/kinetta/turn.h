#pragma once

#include <cstdint>

#include <opencv2/core.hpp>

namespace nyxe::kinetta {

// Turns a picture clockwise by 90, 180 or 270 degrees; other angles write nothing. The target has the turned size.
void turn(std::int64_t angle, const cv::Mat& source, cv::Mat target);

} // namespace nyxe::kinetta
