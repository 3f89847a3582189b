// Smoothing along the edges of a guide.
#pragma once

#include <opencv2/core.hpp>

namespace nyxe {

// The linear model q = a I + b that comes closest to `p` around every pixel: in windows of 2 r + 1 pixels, smoothly
// from one to the next. Both images have one channel, one size and one type, CV_8U or CV_32F.
// `eps` is the variance of the guide below which an area counts as flat, `border` OpenCV's way to go on beyond the
// edge. With a `size` the model has that many pixels, each of which stands for all that the images show there.
// With `weights` (CV_32FC1, above 0) some pixels count more than others. `depth` is the type of all that is counted,
// and of the model: CV_32F, or CV_64F where `eps` is much smaller than the guide's square.
struct GuidedModel {
    cv::Mat a;
    cv::Mat b;
};
GuidedModel fit_guided_model(const cv::Mat& I, const cv::Mat& p, int r, double eps, int border = cv::BORDER_REFLECT_101,
                             cv::Size size = {}, const cv::Mat& weights = {}, int depth = CV_32F);

// Smooths `p` along the edges of the guide `I` (same size, one channel) by that model, which is made on images `s`
// times smaller.
void FastGuidedFilter(const cv::Mat& I, const cv::Mat& p, cv::Mat& q, int r, double eps, int ddepth, int s);

// Smooths `p` (CV_32FC1) in place along the edges of the guide (CV_8UC1, same size), without making anything smaller
// first. It counts so precisely that the guide's smallest steps are edges, too: `eps` may be next to nothing.
void GuidedFilterGray(const cv::Mat& guide, cv::Mat& p, int r, double eps);

} // namespace nyxe
