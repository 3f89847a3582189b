// How the first face of the scene is lit.
#pragma once

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

struct FaceLight {
    float gain = 1;         // that brings the face to the light around it, 1..1.5
    int luminance = 0;      // mean of the face, without black and clipped pixels
    float bright_share = 0; // share of bright pixels in the portrait
    float size = 0;         // side of the face as a share of the picture's
};

// `reference` is the gray thumbnail of the reference exposure; `portrait` has its size or is empty. The rotation of the
// face must be in degrees.
FaceLight calc_face_adrcgain(const cv::Mat& reference, const faceInfo& faces, const cv::Mat& portrait);

} // namespace nyxe
