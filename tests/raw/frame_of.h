// The record of a frame of 14 bits over a matrix.
#pragma once

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

inline _tag_RAWImage frame_of(cv::Mat& samples) {
    _tag_RAWImage frame;
    frame.data = samples.ptr<std::uint16_t>();
    frame.width = samples.cols;
    frame.height = samples.rows;
    frame.step = static_cast<std::int32_t>(samples.step);
    frame.depth = 14;
    return frame;
}

} // namespace nyxe
