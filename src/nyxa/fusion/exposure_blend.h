// Mixes two exposures of one scene as linear Bayer frames, and keeps lamps bright and white on the way.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

struct Exposure {
    const cv::Mat& samples; // CV_16UC1
    float gain;             // to the scale that both share
    int bits;
};

// Lights that moved between the exposures, or that something moved in front of. Where one shows but is clipped, its
// brightness is taken from nearby in the darkest exposure: a lamp's from the lamp, a window's from the rest of it.
struct MovedLights {
    cv::Mat places;     // CV_8UC1, 255 where something moved, with soft borders; empty when nothing did
    cv::Mat brightness; // CV_32FC1, of any size; 1 is the white of the darkest exposure
};

// Thumbnails (CV_8UC1): where something moved, and the brightest channel of the darkest exposure.
MovedLights measure_moved_lights(const cv::Mat& ghosts, const cv::Mat& darkest);

// Takes over the brighter exposure, which has less noise, by its weights (CV_8UC1 at thumbnail size, 128 = all of it).
// `mixed` has the frames' size, CV_16UC1 or CV_32SC1, and may be one of them.
void blend_exposures(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights,
                     const MovedLights& lights, int bayer, cv::Mat& mixed);

// Whether a blend takes anything from a darker exposure, whatever the weights. What is well below clipping is right.
bool darker_can_show(const cv::Mat& brighter, int bits);

// What it comes to when it does not. `mixed` is CV_32SC1.
void take_brighter_alone(const Exposure& brighter, cv::Mat& mixed);

} // namespace nyxe
