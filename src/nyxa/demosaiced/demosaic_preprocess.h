// What a fusion of all exposures at once needs of the darker ones.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "nyxa/deghost/aligned_bracket.h"

namespace nyxe {

struct DarkerPlanes {
    std::vector<cv::Mat> frames; // two, from the darkest on
    cv::Mat brightened;          // the next darker exposure, as bright as the reference
    // CV_8UC1 of the frames' size with soft edges: the bright things that moved, and the others.
    cv::Mat hl_ghost, base_ghost;
};

// `darker` are the aligned frames below the reference; that one is there for its light. `first_gain` is the total gain
// of the darkest.
DarkerPlanes demosaic_preprocess(const AlignedBracket& bracket, const std::vector<cv::Mat>& darker,
                                 const _tag_RAWImage& merged, float first_gain);

} // namespace nyxe
