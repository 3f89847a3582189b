// A multi-scale noise filter for a single Bayer frame.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// Splits each Bayer position into four levels of detail, from fine to coarse, and takes out of each what is too weak to
// be told from noise. In place, on 16-bit samples of 10 to 15 bits. 1 is a moderate `strength`.
void wavelet_denoise_raw(cv::Mat& frame, float strength, int bits);

// The same with a threshold that follows the noise at each brightness and in each colour, which is measured in the
// frame: it is `deviations` times the noise's standard deviation.
void wavelet_denoise_by_noise(cv::Mat& frame, float deviations, int bits);

} // namespace nyxe
