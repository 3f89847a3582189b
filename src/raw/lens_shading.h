// Lenses darken towards the corners. The camera measures by how much on a coarse grid for each colour; here the grid
// becomes a gain for every sample, together with white balance, and is applied to frames.
#pragma once

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

// Fills `gain_map` (CV_16UC1, frame size, created by the caller) with the gain of every Bayer sample, 1024 = 1.0.
// `wb_gains` are R, G, B.
void lsc_resize(const _tag_KEL_LenshadingTable& grid, cv::Mat& gain_map, int bayer, const float* wb_gains);

// In place: subtracts the black levels, applies the map and the frame's `ispGain`, and stretches what is left to the
// full white level. The frame's samples have black level `black` afterwards; its record still names the old ones.
void apply_lsc_digitalgain(const _tag_RAWImage& frame, const cv::Mat& gain_map, std::uint32_t black = 0);

} // namespace nyxe
