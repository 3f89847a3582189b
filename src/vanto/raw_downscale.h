// Small pictures of RAW frames as eyes see them, CV_8UC1.
#pragma once

#include <array>
#include <cstdint>

#include <opencv2/core.hpp>

#include "base/view.h"

namespace nyxe::vanto {

struct RawLight {
    int depth = 14;
    int bayer = 0;                               // a _tag_KEL_BAYER_ORDER
    std::array<int, 4> black = {};               // by position in the Bayer cell
    std::array<float, 4> balance = {1, 1, 1, 1}; // white balance, by position
    float gain = 1;                              // digital
};

// The greens of each cell.
cv::Mat DownscaleRawBy2(View<const std::uint16_t> frame, const RawLight& light);

// The brightness of each 4 x 4 or 8 x 8 samples.
cv::Mat DownscaleRawBy4(View<const std::uint16_t> frame, const RawLight& light);
cv::Mat DownscaleRawBy8(View<const std::uint16_t> frame, const RawLight& light);

} // namespace nyxe::vanto
