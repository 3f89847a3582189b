// OpenCV's turn of a picture, clockwise by 90, 180 or 270 degrees.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe::testing {

inline cv::Mat turned(const cv::Mat& image, int angle) {
    if (angle % 360 == 0) return image;
    cv::Mat out;
    const int codes[] = {cv::ROTATE_90_CLOCKWISE, cv::ROTATE_180, cv::ROTATE_90_COUNTERCLOCKWISE};
    cv::rotate(image, out, codes[angle / 90 - 1]);
    return out;
}

} // namespace nyxe::testing
