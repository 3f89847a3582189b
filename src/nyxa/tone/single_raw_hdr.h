// How a linear frame of wide range becomes an ordinary RAW frame in which lamps keep their shape and shadows open up.
// The look is worked out on a small copy, on several exposures made from it; any frame of the scene is then multiplied
// by a smooth gain, the same for all colours of a place (tone_map.h).
#pragma once

#include <opencv2/core.hpp>

#include "nyxa/tone/tone_map.h"

namespace nyxe {

struct ToneSettings {
    float range = 0;  // of the scene, in stops: how much brighter than the frame its shadows should come out
    int strength = 0; // of the local tone stage; below 1 skips it
    int contrast = 0;
    int protection_centre = 0; // 8-bit brightness from which on pixels take the blend's full compression
    float face_gamma = 1;      // lifts the mid-tones of faces; 1 for none
};

// `source` is CV_32SC1 on an 18-bit scale. The portrait mask is 8-bit, of any size, or empty.
ToneMap Single_Raw_HDR(const cv::Mat& source, int bayer, const cv::Mat& portrait_mask, const ToneSettings& settings);

} // namespace nyxe
