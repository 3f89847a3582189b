// Image operations in the manner of OpenCV's that it does not offer.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// The largest of the three channels of every pixel (CV_8UC3 to CV_8UC1).
void cvtColorBGR2Max(const cv::Mat& src, cv::Mat& dst);

// Bilinear sampling of a CV_8UC1 image at (mapX, mapY), CV_32FC1 maps of its size with coordinates inside the image.
// `src` and `dst` may be one matrix.
void warpBilinear(const cv::Mat& src, cv::Mat& dst, const cv::Mat& mapX, const cv::Mat& mapY);

// The linear model q = a I + b that comes closest to `p` around every pixel: in windows of 2 r + 1 pixels, smoothly
// from one to the next. All images are CV_32FC1 and of one size. `eps` is the variance of the guide below which an area
// counts as flat.
struct GuidedModel {
    cv::Mat a;
    cv::Mat b;
};
GuidedModel fit_guided_model(const cv::Mat& I, const cv::Mat& p, int r, float eps);

// Smooths `p` along the edges of the guide `I` (same size, one channel) by that model, which is made on images `s`
// times smaller.
void FastGuidedFilter(const cv::Mat& I, const cv::Mat& p, cv::Mat& q, int r, double eps, int ddepth, int s);

} // namespace nyxe
