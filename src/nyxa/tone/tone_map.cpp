#include "nyxa/tone/tone_map.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include <opencv2/imgproc.hpp>

#include "base/enlarged_rows.h"
#include "base/fast_log.h"
#include "base/guided_filter.h"
#include "base/parallel.h"
#include "base/tone_tables.h"
#include "nyxa/tone/wide_frame.h"

namespace nyxe {

namespace {

constexpr float kBlack = 0x1p-18f; // the smallest step of a frame

// Highlights bend towards white, so that they keep shape and colour, and reach it where the frame itself is white:
// `white` is what full light becomes there without the bend, 1 or more.
float bend_to_white(float value, float white) {
    constexpr float kShoulder = 0.7f;
    const float range = (white - kShoulder) / (1 - kShoulder);
    const float excess = std::max(value - kShoulder, 0.0f) / (1 - kShoulder);
    const float left = fast_exp2(std::max(range * fast_log2(std::max(1 - excess / range, 1e-6f)), -24.0f));
    return std::min(value, kShoulder) + (1 - kShoulder) * (1 - left);
}

// The gains of a frame's cells, by their own brightness. Where an edge crosses a cell, that is neither the one side's
// nor the other's: there each sample takes the gain of the cells on its own side, or bright edges would be dotted.
class CellGains {
public:
    // With one more entry on each side.
    struct Row {
        std::vector<float> gain;
        std::vector<float> contrast;
    };

    CellGains(const cv::Mat& frame, int bayer, const ToneMap& map, float scale)
        : frame_(frame), bayer_(bayer), most_gain_(map.most_gain), scale_(scale),
          slopes_(map.slope, frame.cols / 2, frame.rows / 2), offsets_(map.offset, frame.cols / 2, frame.rows / 2) {}

    void row(int y, std::vector<float>& scratch, Row& row) const {
        const int width = frame_.cols / 2;
        row.gain.resize(static_cast<std::size_t>(width) + 2);
        row.contrast.resize(row.gain.size());
        std::vector<float>& slope = row.contrast; // until its own values take its place
        slopes_.row(y, scratch, slope.data() + 1);
        offsets_.row(y, scratch, row.gain.data() + 1);
        const CellRow cells(frame_, y, bayer_);
        float* gain = row.gain.data() + 1;
        float* contrast = row.contrast.data() + 1;
        for (int x = 0; x < width; ++x) {
            const float luminance = std::max(cells.luminance(x), kBlack);
            const float wanted = luminance * stops_to_gain(contrast[x] * fast_log2(luminance) + gain[x]);
            gain[x] = std::max(bend_to_white(wanted, stops_to_gain(gain[x])) / luminance, 1.0f) * scale_;
            contrast[x] = cells.contrast(x);
        }
        for (std::vector<float>* list : {&row.gain, &row.contrast}) {
            list->front() = (*list)[1];
            list->back() = (*list)[list->size() - 2];
        }
    }

    // For a sample of cell `x` that lies toward the cell at `x` + `side` and toward the row `beside`.
    static float of_sample(const Row& own, const Row& beside, int x, int side) {
        constexpr float kEven = 0.002f; // contrast up to which a cell speaks for itself
        const float* gain = own.gain.data() + 1 + x;
        const float* contrast = own.contrast.data() + 1 + x;
        const float* gain_beside = beside.gain.data() + 1 + x;
        const float* contrast_beside = beside.contrast.data() + 1 + x;
        const float a = 1 / (kEven + contrast[side]), b = 1 / (kEven + contrast_beside[0]),
                    c = 1 / (kEven + contrast_beside[side]);
        const float around = (a * gain[side] + b * gain_beside[0] + c * gain_beside[side]) / (a + b + c);
        return gain[0] + contrast[0] / (kEven + contrast[0]) * (around - gain[0]);
    }

private:
    float stops_to_gain(float stops) const { return std::min(fast_exp2(std::clamp(stops, 0.0f, 16.0f)), most_gain_); }

    const cv::Mat& frame_;
    int bayer_;
    float most_gain_;
    float scale_;
    EnlargedPlane<float> slopes_;
    EnlargedPlane<float> offsets_;
};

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
    const auto white = static_cast<float>((1 << output_bits) - 1);
    const CellGains gains(frame, bayer, map, white * 0x1p-18f);
    const int width = frame.cols / 2;
    const int height = frame.rows / 2;
    parallel_ranges(height, 32, [&](int begin, int end) {
        std::array<CellGains::Row, 3> rows; // those above, at and below the current one
        std::vector<float> scratch;
        for (int i = 0; i < 2; ++i) gains.row(std::max(begin - 1 + i, 0), scratch, rows[static_cast<std::size_t>(i)]);
        for (int y = begin; y < end; ++y) {
            gains.row(std::min(y + 1, height - 1), scratch, rows[2]);
            for (const int parity : {0, 1}) {
                const auto* in = frame.ptr<std::int32_t>(2 * y + parity);
                auto* out = output.ptr<std::uint16_t>(2 * y + parity);
                const CellGains::Row& beside = rows[parity == 0 ? 0 : 2];
                const auto map_sample = [&](int x, int column) {
                    const float gain = CellGains::of_sample(rows[1], beside, x, column == 0 ? -1 : 1);
                    const float value = std::min(static_cast<float>(in[2 * x + column]) * gain, white);
                    out[2 * x + column] = static_cast<std::uint16_t>(static_cast<int>(value));
                };
                for (int x = 0; x < width; ++x) {
                    map_sample(x, 0);
                    map_sample(x, 1);
                }
            }
            std::rotate(rows.begin(), rows.begin() + 1, rows.end());
        }
    });
}

} // namespace nyxe
