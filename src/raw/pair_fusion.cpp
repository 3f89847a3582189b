/*
 * Fuses two exposures through image pyramids. The coarsest levels are blended directly; then,
 * level by level, the result is enlarged and the blended detail of the next finer level is added.
 * Detail is what an image has beyond its own enlarged coarser level, and the share is reduced
 * alongside, so coarse structure mixes over wide transitions and fine structure over narrow ones.
 */
#include "raw/pair_fusion.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/parallel.h"

namespace nyxe {

namespace {

cv::Mat reduced(const cv::Mat& image) {
    cv::Mat smaller;
    cv::pyrDown(image, smaller, {}, cv::BORDER_REFLECT_101);
    return smaller;
}

cv::Mat enlarged(const cv::Mat& image, cv::Size size) {
    cv::Mat larger;
    cv::pyrUp(image, larger, size, cv::BORDER_REFLECT_101);
    return larger;
}

// `share` is that of `a`.
cv::Mat blend(const cv::Mat& a, const cv::Mat& b, const cv::Mat& share) {
    cv::Mat mixed(a.size(), CV_16SC1);
    // The shift divides by kWholeShare, 2 to the 12th: 1000 and 200 with a share of 1024 give 400.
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
    // A short side of 3000 gives 187, so 8 levels, the coarsest 24 wide.
    const int levels = static_cast<int>(std::floor(std::log2(std::min(dark.rows, dark.cols) / 16))) + 1;
    return fuse_pair(dark, bright, share, levels, {reduced, enlarged});
}

cv::Mat fuse_pair(const cv::Mat& dark, const cv::Mat& bright, const cv::Mat& share, int levels,
                  const PyramidKernels& kernels) {
    const auto pyramid = [&](const cv::Mat& image) {
        std::vector<cv::Mat> smaller{image};
        for (int i = 1; i < levels; ++i) smaller.push_back(kernels.reduce(smaller.back()));
        return smaller;
    };
    const std::vector<cv::Mat> a = pyramid(dark), b = pyramid(bright), w = pyramid(share);
    cv::Mat fused = blend(a.back(), b.back(), w.back());
    for (std::size_t i = a.size() - 1; i-- > 0;) {
        // The size must be passed, since halving rounds up: 375 becomes 188, which would double to
        // 376.
        const auto enlarge = [&](const cv::Mat& image) { return kernels.enlarge(image, a[i].size()); };
        fused = enlarge(fused) + blend(a[i] - enlarge(a[i + 1]), b[i] - enlarge(b[i + 1]), w[i]);
    }
    return fused;
}

} // namespace nyxe
