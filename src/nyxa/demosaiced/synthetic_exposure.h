// The exposure above the reference, which no camera has taken: it opens the shadows.
#pragma once

#include <cstdint>

#include <opencv2/core.hpp>

namespace nyxe {

// How many stops it lies above the reference, 0 or more. `thumbnail` shows that in gray (CV_8UC1), `bright_ness` is
// that of the tuning.
float choose_scale_ev(const cv::Mat& thumbnail, float total_gain, std::uint32_t lux_index, bool faces, int bright_ness);

} // namespace nyxe
