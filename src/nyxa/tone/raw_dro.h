// Lifts the shadows of an ordinary RAW frame.
#pragma once

#include <opencv2/core.hpp>

#include "nyxa/tone/local_tone.h"

namespace nyxe {

// In place, on a 16-bit Bayer frame of `bits` significant bits. One gain for all colours of a place keeps the white
// balance, and none is below 1. `face_gamma` lifts the mid-tones of the whole picture, 1 for none.
void raw_dro(cv::Mat& frame, int bayer, int bits, const dro_core_param& tone, float face_gamma);

} // namespace nyxe
