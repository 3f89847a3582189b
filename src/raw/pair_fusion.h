// Blends a dark and a bright exposure of one picture scale by scale, so that no seam shows where one takes over from
// the other.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

constexpr int kWholeShare = 4096;

// All are CV_16SC1 and of one size. `share` is that of the dark one, 0..kWholeShare.
cv::Mat fuse_pair(const cv::Mat& dark, const cv::Mat& bright, const cv::Mat& share);

} // namespace nyxe
