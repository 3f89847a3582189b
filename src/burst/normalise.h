// Brings a frame of the burst to the scale on which frames are compared and averaged.
#pragma once

#include <array>
#include <cstdint>

#include <opencv2/core.hpp>

#include "base/view.h"

namespace nyxe::burst {

struct Normalisation {
    int depth;                 // of the samples, in bits
    std::array<int, 4> black;  // by position in the Bayer cell, on the 14-bit scale
    std::array<float, 4> gain; // by position: everything that is the same all over the frame, 1 for none
    int luminance_shift;       // 4 x the mean of a cell, shifted right by this, is its luminance
    // Of all the cell, or of its brighter diagonal half, which follows edges of either colour.
    bool whole_cell = false;
    int luminance_white = 1023; // the largest value
};

// A CV_16SC1 image without values yet. Its rows lie an odd number of cache lines apart: at powers of two those of a
// patch would push each other out of the cache.
cv::Mat luminance_image(int width, int height);

// Rewrites the samples in place as signed ones: black level subtracted, gains applied, on the 14-bit scale. Those below
// black stay negative, so that averaging does not lift the shadows. `gain_map` holds a further gain for each sample,
// 1024 = 1.0; it may be empty. `luminance` gets one value for each Bayer cell.
void normalise(View<std::uint16_t> frame, View<const std::uint16_t> gain_map, const Normalisation& how,
               View<std::int16_t> luminance);

// The luminance as an 8-bit gray image for displays. `white` is the largest value.
cv::Mat displayed(const cv::Mat& luminance, int white);

} // namespace nyxe::burst
