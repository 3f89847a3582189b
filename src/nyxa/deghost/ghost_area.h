// Finds what moved between the exposures. Such places must come from one exposure alone, or they show twice.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/align/align_exposures.h"
#include "nyxa/tuning/effect_param.h"

namespace nyxe {

// 0..255 with soft edges, thumbnail size.
struct GhostMasks {
    cv::Mat ghosts;
    cv::Mat bright_ghosts; // those with enough very bright pixels, where the reference itself is near clipping
    // Pixels along the edges of bright ghosts where the next darker exposure shows something else: many of them tell
    // that it is not in place. 0 unless the exposures are fused by their brightness.
    int hl_edge_diff = 0;
};

// `gain` is the reference's total gain.
GhostMasks calc_ghost_area(const std::vector<AlignedExposure>& exposures, const effect_param& eparam, float gain,
                           Method method = Method::kBest);

} // namespace nyxe
