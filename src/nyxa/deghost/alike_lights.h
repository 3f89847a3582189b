// Lights of one kind, such as the letters of a sign or the lamps of a street: when someone hides one of them, the
// others tell what colour it has.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

// A light as two exposures show it, by position of the Bayer cell.
struct SeenLight {
    cv::Vec4f clipped; // its mean in the reference, white at 1
    cv::Vec4f colour;  // in the darker exposure
};

// Takes the cells of `own` that clip in the reference (hidden_lights.h).
SeenLight look_at_light(const cv::Mat& reference, const cv::Mat& own, const cv::Mat& darker);

// The colour of those lights in the darker exposure that look like this one in the reference; black when none do.
cv::Vec4f colour_of_alike(const SeenLight& light, const std::vector<SeenLight>& shown);

} // namespace nyxe
