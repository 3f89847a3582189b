// How bright an even area of the scene comes out.
#pragma once

#include <array>

#include <opencv2/core.hpp>

namespace nyxe {

// What has to be added to the blend of synthetic exposures of a linear picture (CV_32FC1, 1 = white) at these gains,
// where it shows a large even area: CV_16SC1, on the blend's scale. Each exposure pulls what it shows best toward
// middle gray, so that alone the blend would render some things darker than others that are darker: lamps would get
// rings. With the offset, brighter areas always come out brighter.
cv::Mat even_tone_offsets(const cv::Mat& luminance, const std::array<float, 5>& gains);

} // namespace nyxe
