// A Bayer frame as brightness and colour: exposures of one scene differ in the first, and share the second.
#pragma once

#include <cstdint>
#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

constexpr int kLumaBits = 14; // also of the frames

// CV_16SC1, of the frame's size.
struct LumaRatio {
    cv::Mat luma;  // encoded (build_gamma_lut)
    cv::Mat ratio; // of each Bayer sample to the linear luma at its place; 16384 = as bright
};

using GammaTable = std::vector<std::uint16_t>; // an entry for each luma

// From linear to encoded values and back: straight in the dark, then a power curve.
const GammaTable& build_gamma_lut();
const GammaTable& build_inverse_gamma_lut();

LumaRatio bayerCvtYRatio(const cv::Mat& frame, int bayer);

// `frame` is 16-bit, of their size.
void YRatioCvtBayer(const LumaRatio& planes, cv::Mat& frame);

} // namespace nyxe
