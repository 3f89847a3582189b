// What the denoiser is given: a frame of a street at night without its black level.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "base/mat.h"
#include "simulator/capture.h"

namespace nyxe::test {

using Frame = std::vector<std::uint16_t>;

struct Size {
    int width, height;
};

inline Frame dark_frame(Size size, int bayer = ZBP_RGGB) {
    sim::CaptureSettings settings = sim::burst(1);
    settings.bayer = bayer;
    sim::SimulatedCapture capture(sim::street_scene(size.width, size.height).dimmed(0.125f), settings);
    const _tag_RAWImage info = capture.records()[0];
    const cv::Mat samples = as_mat(info);
    Frame frame(samples.begin<std::uint16_t>(), samples.end<std::uint16_t>());
    const int black = static_cast<int>(info.black_level[0]);
    for (std::uint16_t& sample : frame) sample = static_cast<std::uint16_t>(std::max(0, sample - black));
    return frame;
}

} // namespace nyxe::test
