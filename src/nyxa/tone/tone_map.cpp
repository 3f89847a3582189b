#include "nyxa/tone/tone_map.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/guided_filter.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/fusion/enlarged_rows.h"
#include "nyxa/fusion/fast_log.h"
#include "nyxa/fusion/wide_frame.h"

namespace nyxe {

namespace {

constexpr float kBlack = 0x1p-18f; // the smallest step of a frame

// What is brighter than this approaches white, but hardly reaches it: so highlights keep shape and colour.
float below_white(float value) {
    constexpr float kShoulder = 0.7f;
    constexpr float kStopsPerE = 1.442695f;
    const float excess = std::max(value - kShoulder, 0.0f) / (1 - kShoulder);
    return std::min(value, kShoulder) + (1 - kShoulder) * (1 - fast_exp2(-kStopsPerE * std::min(excess, 20.0f)));
}

} // namespace

ToneMap fit_tone_map(const cv::Mat& luminance, const cv::Mat& picture, float most_gain) {
    constexpr int kColumns = 64;
    constexpr int kRadius = 8; // an area is a quarter of the picture wide
    constexpr float kFlat = 1; // squared stops: areas with less variance get one gain
    const ToneTable& linear = dro_degamma_lut();
    cv::Mat level(luminance.size(), CV_32FC1);
    cv::Mat gain(luminance.size(), CV_32FC1);
    parallel_rows(luminance.rows, luminance.cols, [&](int y) {
        const auto* from = luminance.ptr<float>(y);
        const auto* to = picture.ptr<std::int16_t>(y);
        for (int x = 0; x < luminance.cols; ++x) {
            const float wanted = static_cast<float>(linear[static_cast<std::size_t>(to[x])]) / 4095;
            level.at<float>(y, x) = fast_log2(std::max(from[x], kBlack));
            gain.at<float>(y, x) = std::max(fast_log2(std::max(wanted, kBlack)) - level.at<float>(y, x), 0.0f);
        }
    });
    const cv::Size reduced(std::min(kColumns, level.cols),
                           std::max(std::min(kColumns, level.cols) * level.rows / level.cols, 1));
    cv::resize(level, level, reduced, 0, 0, cv::INTER_AREA);
    cv::resize(gain, gain, reduced, 0, 0, cv::INTER_AREA);
    const GuidedModel model = fit_guided_model(level, gain, kRadius, kFlat);
    return {model.a, model.b, most_gain};
}

void apply_tone_map(const cv::Mat& frame, int bayer, const ToneMap& map, cv::Mat& output, int output_bits) {
    const int width = frame.cols / 2;
    const int height = frame.rows / 2;
    const auto white = static_cast<float>((1 << output_bits) - 1);
    const float scale = white * 0x1p-18f;
    const EnlargedPlane<float> slopes(map.slope, width, height);
    const EnlargedPlane<float> offsets(map.offset, width, height);
    parallel_ranges(height, 16, [&](int begin, int end) {
        std::vector<float> scratch, slope(static_cast<std::size_t>(width)), factor(static_cast<std::size_t>(width));
        for (int y = begin; y < end; ++y) {
            slopes.row(y, scratch, slope.data());
            offsets.row(y, scratch, factor.data());
            const CellRow cells(frame, y, bayer);
            for (int x = 0; x < width; ++x) {
                const float luminance = std::max(cells.luminance(x), kBlack);
                const float stops = slope[x] * fast_log2(luminance) + factor[x];
                const float gain = std::min(fast_exp2(std::clamp(stops, 0.0f, 16.0f)), map.most_gain);
                factor[x] = std::max(below_white(luminance * gain) / luminance, 1.0f) * scale;
            }
            for (int row = 2 * y; row < 2 * y + 2; ++row) {
                const auto* in = frame.ptr<std::int32_t>(row);
                auto* out = output.ptr<std::uint16_t>(row);
                for (int x = 0; x < 2 * width; ++x)
                    out[x] = static_cast<std::uint16_t>(
                        static_cast<int>(std::min(static_cast<float>(in[x]) * factor[x / 2], white)));
            }
        }
    });
}

} // namespace nyxe
