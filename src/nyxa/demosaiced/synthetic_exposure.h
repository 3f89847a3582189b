// The exposure above the reference, which no camera has taken: it opens the shadows.
#pragma once

#include <cstdint>

#include <opencv2/core.hpp>

#include "nyxa/tuning/effect_param.h"

namespace nyxe {

// How many stops it lies above the reference, 0 or more. `thumbnail` shows that in gray (CV_8UC1).
float choose_scale_ev(const cv::Mat& thumbnail, float total_gain, std::uint32_t lux_index, bool faces,
                      const effect_param& tuning);

} // namespace nyxe
