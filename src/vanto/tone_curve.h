// The curve over the whole picture that ends the tone stage of merged bursts.
#pragma once

#include <opencv2/core.hpp>

#include "vanto/tone.h"

namespace nyxe::vanto {

// Turns encoded brightness of 12 bits (CV_16SC1) into one of 10 bits, between the black and the white point. Only what
// is below the smallest value moves black, and only what is beyond 4095 moves white.
void ApplyBurstToneCurve(cv::Mat& picture, const BurstTone& tone);

} // namespace nyxe::vanto
