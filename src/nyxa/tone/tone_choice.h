// Decides from the light of the scene how bright its fused picture becomes and how far shadows are lifted.
#pragma once

#include <cstdint>

#include <opencv2/core.hpp>

#include "nyxa/tuning/effect_param.h"

namespace nyxe {

struct SceneLight {
    cv::Mat thumbnail; // of the reference exposure, gray, CV_8UC1
    float total_gain = 1;
    float adrc_gain = 1;
    std::uint32_t lux_index = 0;
    bool faces = false;
    int face_lum = 0;    // mean brightness of the face, 0..255
    float face_size = 0; // side of the face as a share of the picture's
    float face_gain = 1; // that would bring it to the light around it
};

struct ToneChoice {
    float hdr_bit_offset = 0; // in stops: how much brighter than the reference exposure the shadows come out
    int tone_length = 0;
    int tone_contrast = 0;
    float face_gamma = 1;
};

ToneChoice choose_tone(const SceneLight& light, const effect_param& tuning);

} // namespace nyxe
