// The people of the scene: where they are, and how the first face is lit.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/align/align_exposures.h"
#include "nyxa/deghost/face_light.h"

namespace nyxe {

struct People {
    bool any = false;
    cv::Mat mask; // 0..255 with soft edges, thumbnail size; empty without faces
    FaceLight light;
};

People find_people(const std::vector<AlignedExposure>& exposures, const faceInfo& faces, const effect_param& tuning);

} // namespace nyxe
