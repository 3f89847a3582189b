// One linear frame, seen as if it had been taken at several exposures.
#pragma once

#include <array>
#include <vector>

#include <opencv2/core.hpp>

#include "base/tone_tables.h"

namespace nyxe {

// A linear Bayer frame at half size, in gray.
struct SyntheticExposures {
    cv::Mat luminance;           // CV_16UC1, linear
    std::vector<cv::Mat> planes; // CV_16SC1, 12-bit encoded, from the darkest to the brightest
};

// `frame` is CV_32SC1 on an 18-bit scale; `gains` brighten it for each plane.
SyntheticExposures hdr_frames_downsample(const cv::Mat& frame, int bayer, const std::array<float, 5>& gains);

// Four planes from a frame of `hdr_bit` stops of range, for fusing a single exposure with itself. The frame's white is
// 2^15; luminance leans toward the brightest channel.
SyntheticExposures raw_hdrframes_down2(const cv::Mat& frame, int bayer, float hdr_bit);

} // namespace nyxe
