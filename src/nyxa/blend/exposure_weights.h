// How much each exposure of a scene counts at a pixel: most where it is well exposed.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

// Four or five planes from the darkest exposure to the brightest, CV_16SC1 with `bits` significant bits. Gives one
// plane each of the same kind; the weights of a pixel sum to full scale, up to rounding.
std::vector<cv::Mat> calc_weight_mask(const std::vector<cv::Mat>& exposures, int bits);

} // namespace nyxe
