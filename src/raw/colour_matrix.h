// Other colours for a demosaiced picture.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// Makes new colours of those of each pixel (16-bit, three channels), in place: `matrix` has a row of three factors for
// each new one. They end at black and at the white of `bits`, which are 15 at most.
void linear_srgb(cv::Mat& image, const float* matrix, int bits);

} // namespace nyxe
