// Gives every sample of a Bayer frame the two colours that the sensor did not see there.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

enum class DemosaicMethod {
    kAhd = 0,      // the most homogeneous of two directions; slow
    kBilinear = 1, // quick and soft
    kPpg = 2,      // greens along the smaller gradient, the others along with them
    kRcd = 3       // by ratios to a smoothed picture; the sharpest
};

// `frame` is 16-bit with even sides. Returns R, G and B (CV_16UC3); the colour that the frame has stays as it is, but
// for the outermost samples of the bilinear method.
cv::Mat demosaic(const cv::Mat& frame, int bayer, DemosaicMethod method);

} // namespace nyxe
