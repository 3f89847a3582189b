// A darker exposure adds what the reference clips. Everywhere else it would only add noise, and ghosts of what moved.
#pragma once

#include <opencv2/core.hpp>

#include "nyxa/demosaiced/luma_ratio.h"

namespace nyxe {

struct DarkerFrame {
    cv::Mat samples; // CV_16UC1, moved onto the reference
    float gain;      // to the wanted exposure
};

// The scene at an exposure below the reference: taken from the reference at a gain below 1 as far as that is not
// clipped, else from the darker frame. `samples` are the reference's, `reference` its planes. All have 14 bits.
LumaRatio complete_exposure(const cv::Mat& samples, const LumaRatio& reference, float gain, const DarkerFrame& darker,
                            int bayer);

} // namespace nyxe
