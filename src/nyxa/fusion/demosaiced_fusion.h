// Fuses the exposures of a capture after demosaicing, as brightness and colour.
#pragma once

#include <opencv2/core.hpp>

#include "nyxa/fusion/linear_fusion.h"

namespace nyxe {

// As linearfusion_vantoplus does; the samples of `merged` are rewritten. In scenes that want a single exposure, the
// merged reference alone is brightened.
FusionResult demosaic_g_hdr(const AlignedBracket& bracket, const DarkerExposures& darker, const _tag_RAWImage& merged,
                            const effect_param& tuning, cv::Mat& fused, cv::Mat& output);

} // namespace nyxe
