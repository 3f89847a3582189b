// Fuses the exposures of a capture at once, in a pyramid of their brightness. No camera takes it: lights come out
// duller than with the mix of two exposures at a time (linear_fusion.h), and areas beside windows and people
// darker.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "nyxa/fusion/linear_fusion.h"

namespace nyxe {

// `darker` are the aligned frames below the reference, or none where they cannot show; `merged` is the reference.
FusionResult demosaic_g_hdr(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker,
                            const _tag_RAWImage& merged, const effect_param& tuning, cv::Mat& output);

} // namespace nyxe
