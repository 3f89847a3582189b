// The tuning of one run: derived from camera mode, light and faces, not from a file.
#pragma once

#include <vector>

#include "base/records.h"
#include "nyxa/tuning/effect_param.h"

namespace nyxe {

// The tuning that the stages read, and what concerns preprocessing alone.
struct CaptureTuning : effect_param {
    float lsc_strength = 1;         // share of the lens-shading correction that is applied
    std::int32_t frame_margin = 1;  // frames that the blur check may replace
    std::int32_t max_mf_frames = 6; // candidates for the reference frame
};

// `frames` are two or more, sorted from the darkest exposure to the longest. Some camera modes reset their digital
// gain.
CaptureTuning config_ny_param(const DSKMG_Param& param, std::vector<_tag_RAWImage>& frames);

} // namespace nyxe
