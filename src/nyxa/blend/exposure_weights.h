// How much each exposure of a scene counts at a pixel: most where it is well exposed.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

// Which brightness suits an exposure best, in 8-bit levels. The darkest exposures also keep full weight above the
// centre and the brightest below: nothing else shows what lies there.
struct Preference {
    int centre;
    enum { kBell, kFlatAbove, kFlatBelow } shape;
    float width = 32;
};

// 0 to 1 for every value of so many bits, so that weights change as smoothly as the picture does.
std::vector<float> build_gaussian_lut(const Preference& preference, int bits);

// Four or five planes from the darkest exposure to the brightest, CV_16SC1 with `bits` significant bits. Gives one
// plane each of the same kind; the weights of a pixel sum to full scale, up to rounding.
std::vector<cv::Mat> calc_weight_mask(const std::vector<cv::Mat>& exposures, int bits);

} // namespace nyxe
