// A multi-scale noise filter for a single Bayer frame.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

enum class NoiseTest {
    kTogether, // the colours of a cell tell noise from light, and strong details stay whole
    kEachAlone // by a soft threshold: every detail of every colour shrinks by it
};

// Splits each Bayer position into four levels of detail, from fine to coarse, and takes out of each what is too weak to
// be told from noise. In place, on 16-bit samples of 10 to 15 bits. 1 is a moderate `strength`.
void wavelet_denoise_raw(cv::Mat& frame, float strength, int bits, NoiseTest test = NoiseTest::kTogether);

} // namespace nyxe
