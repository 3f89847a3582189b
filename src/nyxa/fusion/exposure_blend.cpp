#include "nyxa/fusion/exposure_blend.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include "base/enlarged_rows.h"
#include "base/parallel.h"
#include "nyxa/fusion/bayer_cell.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// Whether the darker exposure may count beside a part of the brighter one. Up to three quarters of white that is right.
bool has_highlights(const cv::Mat& area, int bits) {
    std::uint16_t highest = 0;
    for (int y = 0; y < area.rows; ++y) {
        const auto* row = area.ptr<std::uint16_t>(y);
        for (int x = 0; x < area.cols; ++x) highest = std::max(highest, row[x]);
    }
    return 4u * highest > 3 * white_level(bits);
}

// The share of the brighter exposure by the brightest sample of a cell, where white is 1.
float taken(float brightest) {
    constexpr float kNone = 0.95f, kFade = 0.15f;
    return std::clamp((kNone - brightest) / kFade, 0.0f, 1.0f);
}

// What blending comes to where there are no highlights.
template <class T> void take_brighter(const Exposure& brighter, int y, cv::Mat& mixed) {
    const auto* from = brighter.samples.ptr<std::uint16_t>(y);
    auto* to = mixed.ptr<T>(y);
    for (int x = 0; x < mixed.cols; ++x)
        to[x] = static_cast<T>(static_cast<int>(static_cast<float>(from[x]) * brighter.gain + 0.5f));
}

template <class T> void write_cell(BayerCell light, int x, int y, cv::Mat& mixed) {
    light += 0.5f;
    T *even = mixed.ptr<T>(y) + x, *odd = mixed.ptr<T>(y + 1) + x;
    even[0] = static_cast<T>(light[0]);
    even[1] = static_cast<T>(light[1]);
    odd[0] = static_cast<T>(light[2]);
    odd[1] = static_cast<T>(light[3]);
}

// The colours of a cell are mixed alike: else fine bright lines, which the darker exposure shows less sharply or a
// little beside their place, would change colour from sample to sample.
template <class T> void blend(const Exposure& darker, const Exposure& brighter, const cv::Mat& moved, cv::Mat& mixed) {
    constexpr float kBelow = 0.65f; // of white
    const CellView dark(darker, 1), bright(brighter, 1);
    const float white = brighter.gain * static_cast<float>(white_level(brighter.bits));
    parallel_ranges(mixed.rows / 2, 16, [&](int begin, int end) {
        for (int y = 2 * begin; y < 2 * end; y += 2) {
            if (moved.empty() && !has_highlights(brighter.samples.rowRange(y, y + 2), brighter.bits)) {
                for (const int row : {y, y + 1}) take_brighter<T>(brighter, row, mixed);
                continue;
            }
            for (int x = 0; x < mixed.cols; x += 2) {
                const BayerCell p = dark.at(x, y), r = bright.at(x, y), seen = r / white;
                const float share = taken(highest(seen));
                const float still =
                    moved.empty() ? 1 : 1 - static_cast<float>(moved.at<std::uint8_t>(y / 2, x / 2)) / 255;
                const BayerCell mine = still * clip(most((kBelow - seen) / 0.2f, BayerCell{} + share));
                write_cell<T>(p + mine * (r - p), x, y, mixed);
            }
        }
    });
}

// What a cell of the brighter exposure stands for, where its white is 1 and that of the darker one `white`. What it
// clips is at least as bright as there. When it has to show a lamp alone that was elsewhere in the darker one, that is
// white. As they are, lights that move, and the rims of others, would be gray.
BayerCell unclipped(BayerCell bright, BayerCell dark, float share, float white) {
    const float clipped = std::clamp(-10 * highest(-bright) - 8.5f, 0.0f, 1.0f);
    const float alone = std::clamp(4 * share - 2, 0.0f, 1.0f);
    const float gone = std::clamp(2 - 2 * highest(dark), 0.0f, 1.0f);
    const BayerCell light = most(dark, bright);
    return bright + clipped * (light + alone * gone * (white - light) - bright);
}

template <class T>
void weigh(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, cv::Mat& mixed) {
    constexpr float kWhole = 128;
    const float white = brighter.gain * static_cast<float>(white_level(brighter.bits));
    const CellView dark(darker, white), bright(brighter, white);
    const float whole = darker.gain * static_cast<float>(white_level(darker.bits)) / white;
    const EnlargedPlane<std::uint8_t> shares(weights, mixed.cols, mixed.rows);
    parallel_ranges(mixed.rows / 2, 16, [&](int begin, int end) {
        std::vector<float> scratch, weight(static_cast<std::size_t>(mixed.cols));
        for (int y = 2 * begin; y < 2 * end; y += 2) {
            shares.row(y, scratch, weight.data());
            for (int x = 0; x < mixed.cols; x += 2) {
                const float share = weight[static_cast<std::size_t>(x)] / kWhole;
                const BayerCell p = dark.at(x, y), r = bright.at(x, y);
                write_cell<T>(white * (p + share * (unclipped(r, p, share, whole) - p)), x, y, mixed);
            }
        }
    });
}

} // namespace

void blend_by_weights(const Exposure& darker, const Exposure& brighter, const cv::Mat& weights, cv::Mat& mixed) {
    if (mixed.depth() == CV_32S)
        weigh<std::int32_t>(darker, brighter, weights, mixed);
    else
        weigh<std::uint16_t>(darker, brighter, weights, mixed);
}

void blend_exposures(const Exposure& darker, const Exposure& brighter, cv::Mat& mixed, const cv::Mat& moved) {
    if (mixed.depth() == CV_32S)
        blend<std::int32_t>(darker, brighter, moved, mixed);
    else
        blend<std::uint16_t>(darker, brighter, moved, mixed);
}

void take_brighter_alone(const Exposure& brighter, cv::Mat& mixed) {
    parallel_rows(mixed.rows, mixed.cols, [&](int y) { take_brighter<std::int32_t>(brighter, y, mixed); });
}

} // namespace nyxe
