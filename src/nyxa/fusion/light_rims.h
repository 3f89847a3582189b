// The rims of lights: there one exposure ends and another begins, within two or three samples.
#pragma once

#include <opencv2/core.hpp>

#include "nyxa/fusion/exposure_blend.h"

namespace nyxe {

// Gives the rims of bright lamps in `mixed` (CV_32SC1) the colour of the light around them and an even slope. The
// exposures never lie on each other to the sample, and the colours of single samples would show it. Only what is
// clipped in the brighter exposure changes.
void smooth_light_rims(const Exposure& brighter, int bayer, int bits, cv::Mat& mixed);

} // namespace nyxe
