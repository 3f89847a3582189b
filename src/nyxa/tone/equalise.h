// Contrast-limited adaptive equalisation: where a part of the picture has little contrast, it gets a little more.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// In place, on a 12-bit picture (CV_16SC1). `clip_limit` 1 gives up to a sixteenth of a full equalisation, less gives
// less. Each of tiles x tiles areas has a curve of its own, and between their centres the curves blend.
void equalise(cv::Mat& picture, float clip_limit, int tiles);

} // namespace nyxe
