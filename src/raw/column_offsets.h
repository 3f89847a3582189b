// The offsets that each column of a sensor has, the same in every frame.
#pragma once

#include <span>

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

// How much higher black lies in each column: one row, or empty where that is not sure. The frames are so dark
// that they tell black from the scene, of which one of the `longest` exposure shows more. `glow` is known already: for
// each column, in rows that share the height.
cv::Mat find_column_offsets(std::span<const _tag_RAWImage> frames, const _tag_RAWImage& longest, const cv::Mat& glow);

} // namespace nyxe
