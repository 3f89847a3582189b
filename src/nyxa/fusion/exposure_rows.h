// What both ways to mix exposures know about a row: which exposure counts where.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include <opencv2/core.hpp>

#include "base/enlarged_rows.h"
#include "nyxa/fusion/exposure_blend.h"
#include "raw/raw_scale.h"

namespace nyxe {

// The weights of a blend, one row at frame size after the other.
class WeightRow {
public:
    WeightRow(const EnlargedPlane<std::uint8_t>& weights, int width)
        : weights_(weights), values_(static_cast<std::size_t>(width)) {}
    const float* at(int y) {
        weights_.row(y, scratch_, values_.data());
        return values_.data();
    }

private:
    const EnlargedPlane<std::uint8_t>& weights_;
    std::vector<float> scratch_;
    std::vector<float> values_;
};

// How far to trust a sample of the brighter exposure.
class Clipping {
public:
    explicit Clipping(const Exposure& brighter)
        : white_(static_cast<float>(white_level(brighter.bits))), per_white_(1 / white_) {}

    // The share of the brighter exposure. The weights (128 = all of it) say how near to clipping it still counts.
    float taken(float weight, float sample) const {
        const float last = 0.9f + weight * (0.05f / 128); // of white
        return std::clamp((last - sample * per_white_) * (1 / kFade), 0.0f, 1.0f);
    }

    // Samples up to here are right, whatever the weights say.
    float right_up_to() const { return 0.75f * white_; }

private:
    static constexpr float kFade = 0.15f;
    float white_;
    float per_white_;
};

// Whether the darker exposure may count beside a part of the brighter one.
inline bool has_highlights(const cv::Mat& area, const Clipping& clipping) {
    std::uint16_t highest = 0;
    for (int y = 0; y < area.rows; ++y) {
        const auto* row = area.ptr<std::uint16_t>(y);
        for (int x = 0; x < area.cols; ++x) highest = std::max(highest, row[x]);
    }
    return highest > clipping.right_up_to();
}

// What blending comes to where it has none.
template <class T> void take_brighter(const Exposure& brighter, const cv::Rect& area, cv::Mat& mixed) {
    for (int y = area.y; y < area.br().y; ++y) {
        const auto* from = brighter.samples.ptr<std::uint16_t>(y);
        auto* to = mixed.ptr<T>(y);
        for (int x = area.x; x < area.br().x; ++x)
            to[x] = static_cast<T>(static_cast<int>(static_cast<float>(from[x]) * brighter.gain + 0.5f));
    }
}

} // namespace nyxe
