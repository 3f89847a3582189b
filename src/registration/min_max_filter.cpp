/*
 * Takes the minimum or maximum over a rectangle around each sample with OpenCV's erosion or
 * dilation, by way of a wider type for two depths.
 */
#include "registration/min_max_filter.h"

#include <algorithm>

#include <opencv2/imgproc.hpp>

namespace nyxe {

void minMaxFilter(const cv::Mat& source, cv::Mat& result, cv::Size radii, bool smallest) {
    CV_Assert(source.dims == 2);
    if (radii.width == 0 || radii.height == 0) {
        source.copyTo(result);
        return;
    }
    // A width radius of 2 and a height radius of -1 give a window 5 wide and 1 high.
    const cv::Mat window = cv::Mat::ones(2 * std::max(radii.height, 0) + 1, 2 * std::max(radii.width, 0) + 1, CV_8UC1);
    const int depth = source.depth();
    const auto filter = smallest ? cv::erode : cv::dilate;
    const auto apply = [&](const cv::Mat& from, cv::Mat& to) {
        // With this border value, samples beyond the edge never win against those inside.
        filter(from, to, window, {-1, -1}, 1, cv::BORDER_CONSTANT, cv::morphologyDefaultBorderValue());
    };
    if (depth != CV_8S && depth != CV_32S) return apply(source, result);
    // These two are filtered in the next larger type, which holds each of their values.
    cv::Mat wide;
    source.convertTo(wide, depth == CV_8S ? CV_16S : CV_64F);
    apply(wide, wide);
    wide.convertTo(result, depth);
}

} // namespace nyxe
