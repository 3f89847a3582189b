// Lights that someone hides in part while a darker exposure is taken.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

constexpr float kClippedLight = 0.97f; // of white

// The means of the known places, and between them what lies around: from ever larger areas. `light` (CV_32F) is 0 where
// nothing is known, and `known` (CV_32FC1) between 0 and 1.
cv::Mat spread_light(const cv::Mat& light, const cv::Mat& known);

// An area of Bayer cells as pixels of four colours (CV_32FC4), times `gain`; and back, where `where` is set.
cv::Mat read_cells(const cv::Mat& frame, const cv::Rect& cells, float gain);
void write_cells(const cv::Mat& colours, const cv::Mat& where, const cv::Rect& cells, float gain, cv::Mat& frame);

// Completes a light in a darker exposure from those parts of it that nothing hides there. Both exposures are cells,
// white of the reference at 1, and `own` (CV_8UC1) says which of them belong to the light. Returns whether the light
// can be relied on then: enough of it showed, and nothing bright stands before it in the reference.
bool complete_light(const cv::Mat& reference, const cv::Mat& own, cv::Mat& darker);

} // namespace nyxe
