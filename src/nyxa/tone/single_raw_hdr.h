// Tone-maps one linear frame of wide range, so that lamps keep their shape and shadows open up, into an ordinary RAW
// frame. The look is worked out at half size, on several exposures made from the frame; the full frame is then
// multiplied by a smooth gain, the same for all colours of a place.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

struct ToneSettings {
    float range = 0;  // of the scene, in stops: how much brighter than the frame its shadows should come out
    int strength = 0; // of the local tone stage; below 1 skips it
    int contrast = 0;
    int protection_centre = 0; // 8-bit brightness from which on pixels take the blend's full compression
    float face_gamma = 1;      // lifts the mid-tones of faces; 1 for none
};

// `source` is CV_32SC1 on an 18-bit scale, `output` a 16-bit matrix of its size. The portrait mask is 8-bit, of any
// size, or empty.
void Single_Raw_HDR(const cv::Mat& source, cv::Mat& output, int bayer, const cv::Mat& portrait_mask,
                    const ToneSettings& settings, int output_bits);

} // namespace nyxe
