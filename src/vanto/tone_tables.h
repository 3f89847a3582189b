// How the tone stage of merged bursts sees light: encoded as eyes do, and without what the lens takes from it.
#pragma once

#include <cstdint>

#include <opencv2/core.hpp>

#include "base/monotone_curve.h"
#include "base/tone_tables.h"

namespace nyxe::vanto {

// 10-bit linear levels, encoded on a 14-bit scale. Mode 257 takes a softer curve than all others.
const ToneTable& SelectToneCurve(std::uint32_t tone_mode);

// The 12-bit linear level behind a 10-bit encoded one of the usual curve.
float light_of_tone(int tone);

// Gains that even out a typical lens, for each sample of a frame (CV_16UC1, 1024 = 1.0): 1 in the middle, nearly 3 in
// the corners.
cv::Mat lens_gains(int width, int height);

} // namespace nyxe::vanto
