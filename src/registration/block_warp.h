// Warps a Bayer frame block by block, each by whole cells: what lies between two cells is up to one sample beside its
// place.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// Takes the same as resample_rawimage.
void warp_rawimage_by_grid(const cv::Mat& src, cv::Mat& dst, const cv::Mat& offsetX, const cv::Mat& offsetY);

// Offsets in samples (CV_32SC1), even ones, for each whole block of 16 x 16. Between the centres of four blocks their
// four pictures are blended.
void warp_rawimage(const cv::Mat& src, cv::Mat& dst, const cv::Mat& offsetX, const cv::Mat& offsetY);

} // namespace nyxe
