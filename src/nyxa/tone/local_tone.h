// Lifts dark areas and holds bright ones back, each by what its surroundings need, and adds a little contrast.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

struct dro_core_param {
    int strength = 0; // 0..100; the largest gain is e^(0.0266 strength)
    int contrast = 0; // 0..100; anything else counts as 20
};

// Changes a 10-bit encoded gray picture in place (CV_16SC1, values 0..1023).
void dro_core_process(cv::Mat& image, const dro_core_param& param);

} // namespace nyxe
