// Brightness levels of 8-bit images.
#pragma once

#include <array>
#include <cstdint>

#include <opencv2/core.hpp>

namespace nyxe {

// How many pixels of a gray image (CV_8UC1) have each level.
inline std::array<int, 256> count_levels(const cv::Mat& image) {
    std::array<int, 256> count{};
    for (int y = 0; y < image.rows; ++y) {
        const auto* row = image.ptr<std::uint8_t>(y);
        for (int x = 0; x < image.cols; ++x) ++count[row[x]];
    }
    return count;
}

} // namespace nyxe
