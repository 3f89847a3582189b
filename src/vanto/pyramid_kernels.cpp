/*
 * Makes the steps down and up an image pyramid, in integers with rounding. Rows are handed out in
 * parallel: each writes its own output row and only reads the input.
 */
#include "vanto/pyramid_kernels.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "base/mat.h"

namespace nyxe::vanto {

cv::Mat PyramidReduceS16(const cv::Mat& image) {
    // Beyond the edge the image is mirrored at its last pixel.
    const auto inside = [](int place, int size) {
        // With 8 pixels, -1 becomes 1 and 8 becomes 6. The clamp matters for a single pixel, where
        // mirroring would leave the image.
        return std::clamp(place < size ? std::abs(place) : 2 * size - 2 - place, 0, size - 1);
    };
    cv::Mat half((image.rows + 1) / 2, (image.cols + 1) / 2, CV_16SC1);
    parallel_rows(half.rows, image.cols, [&](int y) {
        const auto* above = image.ptr<std::int16_t>(inside(2 * y - 1, image.rows));
        const auto* here = image.ptr<std::int16_t>(2 * y);
        const auto* below = image.ptr<std::int16_t>(inside(2 * y + 1, image.rows));
        const auto column = [&](int x) { return above[x] + 2 * here[x] + below[x]; };
        auto* out = half.ptr<std::int16_t>(y);
        for (int x = 0; x < half.cols; ++x) {
            // The weights add up to 16, so adding 8 and shifting by 4 rounds the mean, which fits
            // 16 bits again.
            const int sum =
                column(inside(2 * x - 1, image.cols)) + 2 * column(2 * x) + column(inside(2 * x + 1, image.cols));
            out[x] = static_cast<std::int16_t>((sum + 8) >> 4);
        }
    });
    return half;
}

cv::Mat PyramidExpandS16(const cv::Mat& image, cv::Size size) {
    cv::Mat larger(size, CV_16SC1);
    parallel_rows(size.height, size.width, [&](int y) {
        const auto* upper = image.ptr<std::int16_t>(y / 2);
        const auto* lower = image.ptr<std::int16_t>(std::min((y + 1) / 2, image.rows - 1));
        auto* out = larger.ptr<std::int16_t>(y);
        for (int x = 0; x < size.width; ++x) {
            // At even places both indices are the same and the small pixel returns unchanged; at
            // odd ones they are neighbours, or the last pixel twice. `size` may be at most twice
            // that of the image.
            const int left = x / 2, right = std::min((x + 1) / 2, image.cols - 1);
            out[x] = static_cast<std::int16_t>((upper[left] + upper[right] + lower[left] + lower[right] + 2) >> 2);
        }
    });
    return larger;
}

} // namespace nyxe::vanto
