// Mixes two exposures of one scene as linear Bayer frames.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

struct Exposure {
    const cv::Mat& samples; // CV_16UC1
    float gain;             // to the scale that both share
    int bits;
};

// Takes over the brighter exposure, which has less noise, but not where it clips: there the darker one has to show the
// same (complete_lights). Where `moved` (moved_lights) is 255, the darker one counts alone; it may be empty. `mixed`
// has the frames' size, CV_16UC1 or CV_32SC1, and may be one of them.
void blend_exposures(const Exposure& darker, const Exposure& brighter, cv::Mat& mixed, const cv::Mat& moved = {});

// The plain way: weights of the brighter exposure alone decide, clipped or not (CV_8UC1 at thumbnail size, 128 = all of
// it).
void blend_by_weights(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, cv::Mat& mixed);

// What it comes to when nothing comes from a darker exposure. `mixed` is CV_32SC1.
void take_brighter_alone(const Exposure& brighter, cv::Mat& mixed);

} // namespace nyxe
