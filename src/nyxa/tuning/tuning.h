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
    // What the sensor settles below the black level that it reports, except in the two darkest frames.
    std::int32_t green_bl_offset = 0;
    std::int32_t red_blue_bl_offset = 0;
    std::int32_t black_level_rule = 0; // as the log numbers it: 1 the sensor's own offsets, 2 the caller's; 0 none
    std::int32_t ignore_digital_gain = 0;
    MergeMode merge_mode = MergeMode::kVanto; // without a GPU
};

// The one place where a camera mode means anything. `frames` are two or more, sorted from the darkest exposure to the
// longest.
CaptureTuning config_ny_param(const DSKMG_Param& param, const std::vector<_tag_RAWImage>& frames);

} // namespace nyxe
