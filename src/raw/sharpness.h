// Which frame of a scene is the sharpest.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "raw/green_patch.h"

namespace nyxe {

struct Sharpness {
    float contrast = 0; // of fine structure, 1 for the mean of the frames
    float error = 0;    // what noise may have changed in it; hardly ever more than three times this
};

// Compares what the frames show of one part of the scene. `region` tells where the first frame shows it, in Bayer
// cells. Neither noise nor brightness matter.
std::vector<Sharpness> compare_sharpness(const std::vector<GreenSamples>& frames, const cv::Rect& region);

} // namespace nyxe
