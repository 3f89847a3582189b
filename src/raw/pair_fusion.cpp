#include "raw/pair_fusion.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"

namespace nyxe {

namespace {

std::vector<cv::Mat> gaussian_pyramid(const cv::Mat& image, int levels) {
    std::vector<cv::Mat> pyramid{image};
    for (int i = 1; i < levels; ++i) {
        cv::Mat smaller;
        cv::pyrDown(pyramid.back(), smaller, {}, cv::BORDER_REFLECT_101);
        pyramid.push_back(smaller);
    }
    return pyramid;
}

cv::Mat enlarged(const cv::Mat& image, cv::Size size) {
    cv::Mat larger;
    cv::pyrUp(image, larger, size, cv::BORDER_REFLECT_101);
    return larger;
}

// `share` is that of `a`.
cv::Mat blend(const cv::Mat& a, const cv::Mat& b, const cv::Mat& share) {
    cv::Mat mixed(a.size(), CV_16SC1);
    parallel_rows(mixed.rows, mixed.cols, [&](int y) {
        const auto* p = a.ptr<std::int16_t>(y);
        const auto* q = b.ptr<std::int16_t>(y);
        const auto* w = share.ptr<std::int16_t>(y);
        auto* out = mixed.ptr<std::int16_t>(y);
        for (int x = 0; x < mixed.cols; ++x)
            out[x] = static_cast<std::int16_t>((p[x] * w[x] + q[x] * (kWholeShare - w[x])) >> 12);
    });
    return mixed;
}

} // namespace

cv::Mat fuse_pair(const cv::Mat& dark, const cv::Mat& bright, const cv::Mat& share) {
    const int levels = static_cast<int>(std::floor(std::log2(std::min(dark.rows, dark.cols) / 16))) + 1;
    const std::vector<cv::Mat> a = gaussian_pyramid(dark, levels);
    const std::vector<cv::Mat> b = gaussian_pyramid(bright, levels);
    const std::vector<cv::Mat> w = gaussian_pyramid(share, levels);
    cv::Mat fused = blend(a.back(), b.back(), w.back());
    for (std::size_t i = a.size() - 1; i-- > 0;) {
        const cv::Size size = a[i].size();
        fused = enlarged(fused, size) + blend(a[i] - enlarged(a[i + 1], size), b[i] - enlarged(b[i + 1], size), w[i]);
    }
    return fused;
}

} // namespace nyxe
