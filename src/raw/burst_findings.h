// What patches from all over the picture tell of a burst.
#pragma once

#include <cstddef>
#include <functional>
#include <vector>

#include <opencv2/core.hpp>

#include "raw/blur_meter.h"
#include "raw/patch_noise.h"

namespace nyxe::raw {

struct BurstFindings {
    PatchNoise noise;
    BlurMeter blur;
};

// The patches begin at these cells of a picture of this size. load(i, patch) takes in patch `i` as the first frames
// show it, as many as there is room for, and returns false when they don't.
BurstFindings look_at_patches(const std::vector<cv::Point>& places, cv::Size cells, std::size_t frames,
                              const std::function<bool(std::size_t i, PatchStack& patch)>& load);

} // namespace nyxe::raw
