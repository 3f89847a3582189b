// Fuses the exposures of a capture at once, in a pyramid of their brightness. It is the plain method of the camera
// states that fuse demosaiced exposures.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/fusion/linear_fusion.h"

namespace nyxe {

// `darker` are the aligned frames below the reference, whose samples are rewritten; `first_gain` is the total gain of
// the darkest. `merged` is the reference, whose samples change where something bright has moved.
FusionResult demosaic_g_hdr(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker, float first_gain,
                            const _tag_RAWImage& merged, const effect_param& tuning, cv::Mat& output);

} // namespace nyxe
