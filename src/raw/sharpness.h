// Which frame of a scene is the sharpest.
#pragma once

#include <cstdint>
#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "base/view.h"

namespace nyxe {

// A Bayer frame, and where its greens are.
struct GreenSamples {
    View<const std::int16_t> frame;
    int first; // the column where the first row has its first green sample
    int black;
    int white;
};

GreenSamples greens_of(const _tag_RAWImage& frame);

struct Sharpness {
    float contrast = 0; // of fine structure, 1 for the mean of the frames
    float error = 0;    // what noise may have changed in it; hardly ever more than three times this
};

// Compares what the frames show of one part of the scene. `region` tells where the first frame shows it, in Bayer
// cells. Neither noise nor brightness matter.
std::vector<Sharpness> compare_sharpness(const std::vector<GreenSamples>& frames, const cv::Rect& region);

} // namespace nyxe
