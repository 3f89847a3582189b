#include "nyxa/fusion/exposure_blend.h"

#include <atomic>
#include <cstdint>

#include "base/parallel.h"
#include "nyxa/fusion/bayer_cell.h"
#include "nyxa/fusion/exposure_rows.h"

namespace nyxe {

namespace {

// The colours of a cell are mixed alike: else fine bright lines, which the darker exposure shows less sharply or a
// little beside their place, would change colour from sample to sample.
template <class T>
void blend(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, cv::Mat& mixed) {
    constexpr float kBelow = 0.65f; // of white
    const Clipping clipping(brighter);
    const CellView dark(darker, 1), bright(brighter, 1);
    const float white = brighter.gain * static_cast<float>(white_level(brighter.bits));
    const EnlargedPlane<std::uint8_t> shares(weights, mixed.cols, mixed.rows);
    parallel_ranges(mixed.rows / 2, 16, [&](int begin, int end) {
        WeightRow row(shares, mixed.cols);
        for (int y = 2 * begin; y < 2 * end; y += 2) {
            if (!has_highlights(brighter.samples.rowRange(y, y + 2), clipping)) {
                take_brighter<T>(brighter, {0, y, mixed.cols, 2}, mixed);
                continue;
            }
            const float* weight = row.at(y);
            T *even = mixed.ptr<T>(y), *odd = mixed.ptr<T>(y + 1);
            for (int x = 0; x < mixed.cols; x += 2) {
                const BayerCell p = dark.at(x, y), r = bright.at(x, y);
                const BayerCell below = (kBelow - r / white) / 0.2f;
                const float taken = clipping.taken(weight[x], highest(r) / brighter.gain);
                const BayerCell light = p + clip(most(below, BayerCell{} + taken)) * (r - p) + 0.5f;
                even[x] = static_cast<T>(light[0]);
                even[x + 1] = static_cast<T>(light[1]);
                odd[x] = static_cast<T>(light[2]);
                odd[x + 1] = static_cast<T>(light[3]);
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
