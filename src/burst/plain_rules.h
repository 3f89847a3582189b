// By which numbers the plain method of each merge weighs patches.
#pragma once

#include <cstdint>

#include "burst/patch_trust.h"
#include "registration/corner_motion.h"

namespace nyxe::burst {

struct PlainRules {
    CornerUser corners;     // whose numbers find the camera's motion
    int luminance_white;    // the largest luminance
    NoiseModel luminance;   // its noise
    int least;              // what is darker counts as this
    float corner_noise = 0; // how much more noise the picture's corners have
    float corner_trust = 0; // how much more their patches weigh
    float dark;             // luminance up to which the camera's motion may take the place of the one found,
    float slack;            // which may fit this many times better,
    float slack_slope = 0;  // less this for each step of luminance
};

// `noise` is that of luminance up to 1023.
PlainRules mf_rules(const NoiseModel& noise, std::uint32_t lux_index);
PlainRules lumfa_rules(const NoiseModel& noise, int luminance_white, float corner_noise);

} // namespace nyxe::burst
