// Contrast-limited adaptive equalisation: where a part of the picture has little contrast, it gets a little more.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// In place, on a picture of so many bits (CV_16SC1). `clip_limit` 1 gives up to a sixteenth of a full equalisation with
// 12 bits and a quarter with 14; less gives less. Each of tiles x tiles areas has a curve of its own, and between their
// centres the curves blend.
void equalise(cv::Mat& picture, float clip_limit, int tiles, int bits = 12);

} // namespace nyxe
