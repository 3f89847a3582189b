// The people of the scene: where they are, and how the first face is lit.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/align/align_exposures.h"
#include "nyxa/deghost/face_light.h"
#include "nyxa/tuning/effect_param.h"

namespace nyxe {

struct People {
    bool any = false;
    cv::Mat mask; // 0..255 with soft edges, thumbnail size; empty without faces
    FaceLight light;
};

// `picture` is the merged reference without its noise, black at 0: in the dark, noise looks like people.
People find_people(const std::vector<AlignedExposure>& exposures, const _tag_RAWImage& picture, const faceInfo& faces,
                   const effect_param& tuning);

} // namespace nyxe
