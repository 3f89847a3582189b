// Finds what moved between the exposures. Such places must come from one exposure alone, or they show twice.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "nyxa/tuning/effect_param.h"

namespace nyxe {

// Aligned gray thumbnails of all exposures at the brightness of the last one, the reference. A pixel of 0 holds
// nothing.
struct AlignedExposures {
    const std::vector<cv::Mat>& grays;
    const std::vector<float>& ev;
    const std::vector<__tag_rect>& valid;
};

// Both masks have the size of the thumbnails; their edges are soft. `bright_ghost_mask` holds the ghosts with enough
// very bright pixels, where the reference itself is near clipping. `gain` is the reference's total gain.
void calc_ghost_area(const AlignedExposures& exposures, const effect_param& eparam, float gain, cv::Mat& ghost_mask,
                     cv::Mat& bright_ghost_mask);

} // namespace nyxe
