// Blends a dark and a bright exposure of one picture scale by scale, so that no seam shows where one takes over from
// the other.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

constexpr int kWholeShare = 4096;

// All are CV_16SC1 and of one size. `share` is that of the dark one, 0..kWholeShare.
cv::Mat fuse_pair(const cv::Mat& dark, const cv::Mat& bright, const cv::Mat& share);

// The same with a pyramid of the caller's: that many images, each made of the one before, and the way back.
struct PyramidKernels {
    cv::Mat (*reduce)(const cv::Mat& image);
    cv::Mat (*enlarge)(const cv::Mat& image, cv::Size size);
};
cv::Mat fuse_pair(const cv::Mat& dark, const cv::Mat& bright, const cv::Mat& share, int levels,
                  const PyramidKernels& kernels);

} // namespace nyxe
