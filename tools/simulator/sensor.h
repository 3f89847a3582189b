// The camera's lens and sensor: how light becomes samples, and what the camera reports of them.
#pragma once

#include <cstdint>

#include <opencv2/core.hpp>

#include "base/view.h"
#include "simulator/capture.h"

namespace nyxe::sim {

constexpr std::size_t position(int x, int y) { return static_cast<std::size_t>((y & 1) * 2 + (x & 1)); }

// Turns clean light into samples. At total gain g, a 10-bit sample that lies s above black has the variance
// 0.15 g s + 0.04 g^2 + 2. `gain` is that of the exposure; `place` starts the frame's own random numbers.
void expose(const cv::Mat& clean, const CaptureSettings& settings, float gain, std::uint64_t place,
            const View<std::uint16_t>& frame);

_tag_RAWFrameInfo frame_info(const CaptureSettings& settings, const Exposure& exposure);

} // namespace nyxe::sim
