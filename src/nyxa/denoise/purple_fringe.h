// Takes the purple cast out of dark and of very bright places. Lenses and sensors add more of it towards the corners,
// so every amount grows with a fixed map: 1.06 in the centre, 2.5 in the corners.
#pragma once

#include <opencv2/core.hpp>

#include "base/records.h"
#include "nyxa/tuning/effect_param.h"

namespace nyxe {

// Corrects the merged frame in place.
void reduce_purple_param(const _tag_RAWImage& frame, const PurpleAmounts& amounts);

// Raises the greens of a 14-bit frame by `amount` inside the mask (CV_8UC1, thumbnail size), with soft edges.
void reduce_purple_mask(cv::Mat& raw, const cv::Mat& mask, int bayer, int amount);

} // namespace nyxe
