#include "nyxa/fusion/exposure_blend.h"

#include <atomic>
#include <cstdint>

#include "base/parallel.h"
#include "nyxa/fusion/exposure_rows.h"

namespace nyxe {

namespace {

template <class T>
void blend(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, cv::Mat& mixed) {
    const Clipping clipping(brighter);
    const EnlargedPlane<std::uint8_t> shares(weights, mixed.cols, mixed.rows);
    parallel_ranges(mixed.rows, 32, [&](int begin, int end) {
        WeightRow row(shares, mixed.cols);
        for (int y = begin; y < end; ++y) {
            if (!has_highlights(brighter.samples.row(y), clipping)) {
                take_brighter<T>(brighter, {0, y, mixed.cols, 1}, mixed);
                continue;
            }
            const float* weight = row.at(y);
            const auto *dark = darker.samples.ptr<std::uint16_t>(y), *bright = brighter.samples.ptr<std::uint16_t>(y);
            auto* out = mixed.ptr<T>(y);
            for (int x = 0; x < mixed.cols; ++x) {
                const float p = static_cast<float>(dark[x]) * darker.gain;
                const float r = static_cast<float>(bright[x]) * brighter.gain;
                out[x] = static_cast<T>(static_cast<int>(p + clipping.taken(weight[x], bright[x]) * (r - p) + 0.5f));
            }
        }
    });
}

} // namespace

void blend_exposures(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, int /*bayer*/,
                     cv::Mat& mixed) {
    if (mixed.depth() == CV_32S)
        blend<std::int32_t>(darker, brighter, weights, mixed);
    else
        blend<std::uint16_t>(darker, brighter, weights, mixed);
}

bool darker_can_show(const cv::Mat& brighter, int bits) {
    const Clipping clipping({brighter, 1, bits});
    std::atomic<bool> found = false;
    parallel_ranges(brighter.rows, 64, [&](int begin, int end) {
        if (!found && has_highlights(brighter.rowRange(begin, end), clipping)) found = true;
    });
    return found;
}

void take_brighter_alone(const Exposure& brighter, cv::Mat& mixed) {
    parallel_ranges(mixed.rows, 16, [&](int begin, int end) {
        take_brighter<std::int32_t>(brighter, {0, begin, mixed.cols, end - begin}, mixed);
    });
}

} // namespace nyxe
