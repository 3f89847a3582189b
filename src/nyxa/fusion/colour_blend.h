// Mixes two exposures of one scene after demosaicing: brightness for itself, and the colours along with it as ratios.
// So a place takes all its colours from one exposure, and none of them when a single one is clipped there.
#pragma once

#include "nyxa/fusion/exposure_blend.h"

namespace nyxe {

// Takes and gives what blend_exposures does, but `mixed` leaves its old samples alone when they are those of an
// exposure.
void blend_colours(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, int bayer, cv::Mat& mixed);

} // namespace nyxe
