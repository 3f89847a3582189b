// Fuses the exposures of a capture after demosaicing, as brightness and colour.
#pragma once

#include <opencv2/core.hpp>

#include "nyxa/fusion/linear_fusion.h"

namespace nyxe {

// Comes first, but for a single exposure: the tuning leaves the merged frame more of its grain than for captures that
// are fused as RAW.
void calm_merged(const _tag_RAWImage& merged);

// As linearfusion_vantoplus does. In scenes that want a single exposure, the merged reference alone is brightened.
FusionResult demosaic_g_hdr(const AlignedBracket& bracket, const DarkerExposures& darker, const _tag_RAWImage& merged,
                            const effect_param& tuning, cv::Mat& fused, cv::Mat& output);

} // namespace nyxe
