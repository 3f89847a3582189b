// Small 8-bit images of a Bayer frame, on which frames are compared and aligned.
#pragma once

#include <cstdint>

#include <opencv2/core.hpp>

#include "base/records.h"

namespace nyxe {

struct ThumbnailLook {
    float wb_gains[3] = {1, 1, 1}; // R, G, B
    float brightness = 1;          // of the scaled thumbnail
    std::uint32_t black = 0;
    int bits = 14;              // of the samples
    bool colour_matrix = false; // shows the colours that a display gets
};

// Two BGR thumbnails, one pixel for 4 x 4 samples: `plain` as the frame is, `scaled` brightened. Both are CV_8UC3 of
// one size, created by the caller.
void split_raw_bgr_down4(const cv::Mat& frame, cv::Mat& scaled, cv::Mat& plain, int bayer, const ThumbnailLook& look);

// A gray image (CV_8UC1) of the greens, one pixel for 2 x 2 samples, with the frame's digital gain.
void RAWImage_G_downsample(const _tag_RAWImage& frame, cv::Mat& gray);

// The mean of an 8-bit image, rounded down; 0 for an empty one.
int calcImg_Lum(const cv::Mat& image);

// The largest of the three channels of every pixel (CV_8UC3 to CV_8UC1).
void cvtColorBGR2Max(const cv::Mat& src, cv::Mat& dst);

} // namespace nyxe
