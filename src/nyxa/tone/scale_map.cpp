/*
 * Finds how much brighter each 2 x 2 cell has to be to match a toned picture of the frame, and
 * multiplies the frame by it. find_scale_map compares picture and luminance in stops, smooths the
 * difference and turns it into factors. apply_scale_map then enlarges that map row by row to the
 * frame's size, so the map is small and no full-size copy of it is built.
 */
#include "nyxa/tone/scale_map.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "base/enlarged_rows.h"
#include "base/fast_log.h"
#include "base/guided_filter.h"
#include "base/log.h"
#include "base/parallel.h"
#include "base/tone_tables.h"

namespace nyxe {

cv::Mat find_scale_map(const cv::Mat& source, int bayer, const cv::Mat& portrait_mask, const ToneSettings& settings) {
    QV_ASSERT(source.type() == CV_32SC1);
    constexpr float kBlack = 0x1p-16f;
    constexpr int kRadius = 5;     // cells
    constexpr double kFlat = 0.05; // squared stops: the least variance that counts as an edge
    constexpr int kReduced = 2;    // for the filter's model
    const ToneTable& linear = dro_degamma_lut();
    cv::Mat level = small_luminance(source, bayer, source.cols / 2, Method::kPlain);
    cv::Mat scale = tone_picture(level, {}, portrait_mask, settings, contrast_tiles(source.total()));
    scale.convertTo(scale, CV_32F);
    parallel_rows(level.rows, level.cols, [&](int y) {
        auto *light = level.ptr<float>(y), *gain = scale.ptr<float>(y);
        for (int x = 0; x < level.cols; ++x) {
            // The picture's level is the index here, so it has to be read before gain[x] is
            // overwritten with stops.
            const float wanted = static_cast<float>(linear[static_cast<std::size_t>(gain[x])]) / 4096;
            // kBlack keeps the logarithm finite: a cell with no light comes to -16 stops.
            light[x] = fast_log2(light[x] + kBlack);
            gain[x] = std::max(fast_log2(wanted + kBlack) - light[x], 0.0f);
        }
    });
    FastGuidedFilter(level, scale, scale, kRadius, kFlat, CV_32F, kReduced);
    const float most = std::log2(most_gain(settings.range));
    parallel_rows(scale.rows, scale.cols, [&](int y) {
        auto* gain = scale.ptr<float>(y);
        // The filter's local fit can leave the range of its input, so the limits are set after it.
        for (int x = 0; x < scale.cols; ++x) gain[x] = fast_exp2(std::clamp(gain[x], 0.0f, most));
    });
    return scale;
}

void apply_scale_map(const cv::Mat& source, const cv::Mat& scale, float least, cv::Mat& output, int output_bits) {
    const auto white = static_cast<float>((1 << output_bits) - 1);
    // The source is on an 18-bit scale: for 16 bits the factor is 1/4, and 40000 at gain 2 becomes
    // 20000.
    const float to_output = std::ldexp(1.0f, output_bits - 18);
    const EnlargedPlane<float> plane(scale, source.cols, source.rows);
    parallel_ranges(source.rows, 32, [&](int begin, int end) {
        std::vector<float> scratch, gain(static_cast<std::size_t>(source.cols));
        for (int y = begin; y < end; ++y) {
            plane.row(y, scratch, gain.data());
            const auto* in = source.ptr<std::int32_t>(y);
            auto* out = output.ptr<std::uint16_t>(y);
            const float* const gains = gain.data();
            for (int x = 0; x < source.cols; ++x) {
                const float value = static_cast<float>(in[x]) * to_output * std::max(gains[x], least);
                out[x] = static_cast<std::uint16_t>(static_cast<int>(std::min(value, white)));
            }
        }
    });
}

} // namespace nyxe
