/*
 * Each output pixel blends four source pixels around its mapped position in integers: along x in
 * an upper and a lower row, then along y between the two. Each row of the output is written by
 * itself, so rows can run in parallel.
 */
#include "registration/warp_bilinear.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "base/log.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

// One coordinate as a pixel and the share of its successor, in 1/128.
struct Sample {
    int at;
    int next;

    // 10.75 gives pixel 10 and share 96. The pixel stops at size - 2 so that its successor exists.
    // Converting NaN or infinity to int is undefined, hence the 0.
    Sample(float position, int size) {
        const int whole = std::isfinite(position) ? static_cast<int>(position) : 0;
        next = std::isfinite(position) ? static_cast<int>((position - static_cast<float>(whole)) * 128) : 0;
        at = std::clamp(whole, 0, std::max(size - 2, 0));
    }
};

} // namespace

void warpBilinear(const cv::Mat& src, cv::Mat& dst, const cv::Mat& mapX, const cv::Mat& mapY) {
    QV_ASSERT(src.type() == CV_8UC1);
    QV_ASSERT(mapX.size() == src.size() && mapY.size() == src.size());
    // In place, pixels already written would otherwise be read as source.
    const cv::Mat from = src.data == dst.data ? src.clone() : src;
    dst.create(from.size(), CV_8UC1);
    const int right = from.cols > 1;
    const int below = from.rows > 1;
    parallel_rows(from.rows, from.cols, [&](int y) {
        const auto* xs = mapX.ptr<float>(y);
        const auto* ys = mapY.ptr<float>(y);
        auto* out = dst.ptr<std::uint8_t>(y);
        for (int x = 0; x < from.cols; ++x) {
            const Sample sx(xs[x], from.cols);
            const Sample sy(ys[x], from.rows);
            const auto* upper = from.ptr<std::uint8_t>(sy.at) + sx.at;
            const auto* lower = from.ptr<std::uint8_t>(sy.at + below) + sx.at;
            // Both passes scale by 128, hence the final shift by 14: 100 and 200 at share 96 give
            // 22400, which is 175 * 128.
            const int top = (upper[0] << 7) + (upper[right] - upper[0]) * sx.next;
            const int bottom = (lower[0] << 7) + (lower[right] - lower[0]) * sx.next;
            out[x] = static_cast<std::uint8_t>(((top << 7) + (bottom - top) * sy.next) >> 14);
        }
    });
}

} // namespace nyxe
