// Warps images and Bayer frames by offset maps: position (x, y) takes what lies at (x + offsetX, y + offsetY).
#pragma once

#include <opencv2/core.hpp>

#include "base/homography.h"

namespace nyxe {

// The offsets of a homography (row by row), written into two CV_32FC1 maps of the size wanted. Positions that it maps
// behind the camera get 0.
void get_homo_offset(const Homography& homo, cv::Mat& offsetX, cv::Mat& offsetY);

// Offsets as absolute coordinates inside the image, as warpBilinear reads them.
void convert2Maps(const cv::Mat& offsetX, const cv::Mat& offsetY, cv::Mat& mapX, cv::Mat& mapY);

// Warps a Bayer frame by offsets in thumbnail pixels (4 x 4 samples each), on maps of any size. Each colour is
// interpolated within its own plane. `dst` has the size and type of `src` and storage of its own.
void resample_rawimage(const cv::Mat& src, cv::Mat& dst, const cv::Mat& offsetX, const cv::Mat& offsetY);

} // namespace nyxe
