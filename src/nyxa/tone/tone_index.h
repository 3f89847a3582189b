// How much every pixel of a picture wants to be brightened.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// A strong low-pass that keeps the image's mean: halved again and again, then blended back up, where the coarse scales
// count most. CV_32FC1.
cv::Mat dro_core_pyramid_smooth(const cv::Mat& image);

// `levels` holds the logarithm of every pixel's brightness, in 1/1024 of a factor e (CV_32FC1, overwritten). The index
// is of the same kind and unit: how far the pixel lies below the brightness the scene should have, and how far it
// stands out from its surroundings, where faint detail counts more and strong detail less.
cv::Mat dro_core_tone_index(cv::Mat& levels);

} // namespace nyxe
