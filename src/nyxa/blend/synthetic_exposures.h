// One linear frame, seen as if it had been taken at several exposures.
#pragma once

#include <array>
#include <vector>

#include <opencv2/core.hpp>

namespace nyxe {

// A linear gray picture (CV_32FC1, 1 = white) at each of these gains, from the darkest to the brightest: CV_16SC1,
// 12-bit encoded.
std::vector<cv::Mat> hdr_frames_downsample(const cv::Mat& luminance, const std::array<float, 5>& gains);

// Four exposures of one Bayer frame at half size, for fusing it with itself, and its luminance (CV_16UC1), which leans
// toward the brightest channel. The frame's white is 2^15 and its range `hdr_bit` stops.
struct VirtualExposures {
    cv::Mat luminance;
    std::vector<cv::Mat> planes; // as above
};
VirtualExposures raw_hdrframes_down2(const cv::Mat& frame, int bayer, float hdr_bit);

} // namespace nyxe
