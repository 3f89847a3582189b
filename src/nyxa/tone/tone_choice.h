// Decides from the light of the scene how bright its fused picture becomes and how far shadows are lifted.
#pragma once

#include <cstdint>

#include <opencv2/core.hpp>

#include "base/methods.h"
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

// 0 up to the limits of the camera mode, 1 from a quarter beyond them on: captures that are nearly alike come out
// alike. In a truly dark scene there is nothing to lift but noise.
struct Darkness {
    float black;
    float dim;
};

// 90 % of the reference thumbnail are at level `dark_range` or below.
Darkness judge_darkness(int dark_range, float total_gain, std::uint32_t lux_index, const DarkLimits& limits);

// The plain way follows the shares of dark, middle and white pixels: lit scenes keep their contrast, but people in
// bright clothes who pass darken all the rest.
ToneChoice choose_tone(const SceneLight& light, const effect_param& tuning, Method method = Method::kBest);

} // namespace nyxe
