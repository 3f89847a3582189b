/*
 * Halves 8-bit gray images into a pyramid and measures their slopes, both with small integer
 * filters weighted 1 2 1. Rows are handled in parallel ranges: each range has its own row buffers
 * and writes only its own output rows, so ranges share nothing but the input.
 */
#include "registration/pyramid.h"

#include <algorithm>
#include <cstdint>

#include "base/parallel.h"

namespace nyxe::registration {

namespace {

// Sums reach from -1020 to 1020, that is 4 * 255 either way, so the result lies between -128 and
// 127 and just fits. The shift rounds down: 7 becomes 0, but -1 stays -1.
std::int8_t eighth(int sum) { return static_cast<std::int8_t>(sum >> 3); }

} // namespace

cv::Mat downscale2x(const cv::Mat& image) {
    cv::Mat half(image.rows / 2, image.cols / 2, CV_8UC1);
    parallel_ranges(half.rows, 32, [&](int begin, int end) {
        std::vector<std::uint16_t> sums(static_cast<std::size_t>(image.cols));
        for (int y = begin; y < end; ++y) {
            // Only the row above can fall outside; 2 * y + 1 exists because an odd last row is
            // dropped.
            const auto* above = image.ptr<std::uint8_t>(std::max(2 * y - 1, 0));
            const auto* here = image.ptr<std::uint8_t>(2 * y);
            const auto* below = image.ptr<std::uint8_t>(2 * y + 1);
            for (int x = 0; x < image.cols; ++x)
                sums[static_cast<std::size_t>(x)] = static_cast<std::uint16_t>(above[x] + 2 * here[x] + below[x]);
            auto* out = half.ptr<std::uint8_t>(y);
            const std::uint16_t* s = sums.data();
            // The missing left neighbour is replaced by the first column, hence 3 * s[0]. The
            // weights add up to 16, so white gives 4080 >> 4 = 255.
            if (half.cols > 0) out[0] = static_cast<std::uint8_t>((3 * s[0] + s[1]) >> 4);
            for (int x = 1; x < half.cols; ++x)
                out[x] = static_cast<std::uint8_t>((s[2 * x - 1] + 2 * s[2 * x] + s[2 * x + 1]) >> 4);
        }
    });
    return half;
}

Gradients calcGradientXY(const cv::Mat& image) {
    const int width = image.cols;
    Gradients gradients{cv::Mat(image.size(), CV_8SC1), cv::Mat(image.size(), CV_8SC1)};
    parallel_ranges(image.rows, 32, [&](int begin, int end) {
        // Rows with their first and last sample repeated on either side.
        std::vector<std::int16_t> smooth(static_cast<std::size_t>(width) + 2);
        std::vector<std::int16_t> slope(static_cast<std::size_t>(width) + 2);
        for (int y = begin; y < end; ++y) {
            const auto* above = image.ptr<std::uint8_t>(std::max(y - 1, 0));
            const auto* here = image.ptr<std::uint8_t>(y);
            const auto* below = image.ptr<std::uint8_t>(std::min(y + 1, image.rows - 1));
            std::int16_t* v = smooth.data() + 1;
            std::int16_t* d = slope.data() + 1;
            for (int x = 0; x < width; ++x) {
                v[x] = static_cast<std::int16_t>(above[x] + 2 * here[x] + below[x]);
                d[x] = static_cast<std::int16_t>(below[x] - above[x]);
            }
            v[-1] = v[0];
            d[-1] = d[0];
            v[width] = v[width - 1];
            d[width] = d[width - 1];
            auto* gx = gradients.x.ptr<std::int8_t>(y);
            auto* gy = gradients.y.ptr<std::int8_t>(y);
            for (int x = 0; x < width; ++x) {
                // A ramp of 3 gray levels per pixel gives 4 * 6 = 24, and an eighth of that is 3
                // again. In the first and last column the repeated sample halves it.
                gx[x] = eighth(v[x + 1] - v[x - 1]);
                gy[x] = eighth(d[x - 1] + 2 * d[x] + d[x + 1]);
            }
        }
    });
    return gradients;
}

// Level 0 shares its pixels with `image`. With `levels` below 1, that level is still returned.
std::vector<cv::Mat> gray_pyramid(const cv::Mat& image, int levels) {
    std::vector<cv::Mat> pyramid = {image};
    while (static_cast<int>(pyramid.size()) < levels) pyramid.push_back(downscale2x(pyramid.back()));
    return pyramid;
}

} // namespace nyxe::registration
