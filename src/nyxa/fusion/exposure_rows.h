// What both ways to mix exposures know about a row: which exposure counts where, and what is clipped.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include <opencv2/core.hpp>

#include "base/enlarged_rows.h"
#include "nyxa/fusion/exposure_blend.h"
#include "raw/raw_scale.h"

namespace nyxe {

// One row of a plane at frame size.
template <class T> struct PlaneRow {
    PlaneRow(const EnlargedPlane<T>& plane, int width) : plane_(plane), values(static_cast<std::size_t>(width)) {}
    const float* at(int y) {
        plane_.row(y, scratch_, values.data());
        return values.data();
    }

private:
    const EnlargedPlane<T>& plane_;
    std::vector<float> scratch_;
    std::vector<float> values;
};

// How far to trust a sample of the brighter exposure.
class Clipping {
public:
    explicit Clipping(const Exposure& brighter)
        : unclipped_(0.94f * static_cast<float>(white_level(brighter.bits))),
          clipped_(0.99f * static_cast<float>(white_level(brighter.bits))) {}

    // The share of the brighter exposure. The weights (128 = all of it) are coarse; a sample well below clipping is
    // right in any case, and has less noise. Where the darker exposure shows far less light, clipped or not, it shows
    // something else. `dark` and `bright` are on the common scale, and `bright` is above 0.
    float taken(float weight, float sample, float dark, float bright) const {
        const float below = 1 + (right_up_to() - sample) / (0.2f * clipped_);
        const float differs = 3 - 4 * dark / bright;
        return std::max(weight * (1.0f / 128), std::clamp(std::max(below, differs), 0.0f, 1.0f));
    }

    // 1 where the sample is too dark to belong to a light that clips its neighbours.
    float beside_light(float sample) const { return std::clamp((0.65f - sample / clipped_) / 0.2f, 0.0f, 1.0f); }

    // Samples up to here are right, whatever the weights say.
    float right_up_to() const { return 0.76f * clipped_; }

    // 1 where the sample is clipped: it says how bright the spot is at least.
    float unsure(float sample) const { return std::clamp((sample - unclipped_) / (clipped_ - unclipped_), 0.0f, 1.0f); }

private:
    float unclipped_;
    float clipped_;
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

// The maps of a blend at frame size. Where nothing moved, `moved` and `light` say nothing.
class BlendMaps {
public:
    BlendMaps(const cv::Mat& weights, const MovedLights& lights, float white, cv::Size size)
        : moving(!lights.places.empty()), shares(weights, size.width, size.height),
          places(moving ? lights.places : weights, size.width, size.height),
          levels(moving ? cv::Mat(lights.brightness * white) : cv::Mat(1, 1, CV_32FC1), size.width, size.height) {}

    const bool moving;
    const EnlargedPlane<std::uint8_t> shares;
    const EnlargedPlane<std::uint8_t> places;
    const EnlargedPlane<float> levels;
};

class BlendRow {
public:
    BlendRow(const BlendMaps& maps, int width)
        : moving_(maps.moving), width_(width), share_(maps.shares, width), moved_(maps.places, width),
          light_(maps.levels, width) {}

    void read(int y) {
        share = share_.at(y);
        if (!moving_) return;
        moved = moved_.at(y);
        if (std::none_of(moved, moved + width_, [](float place) { return place > 0; }))
            moved = nullptr;
        else
            light = light_.at(y);
    }

    const float* share = nullptr; // of the brighter exposure, 128 = all of it
    const float* moved = nullptr; // 0..255, or null where nothing did
    const float* light = nullptr; // of lamps nearby, on the common scale

private:
    bool moving_;
    int width_;
    PlaneRow<std::uint8_t> share_;
    PlaneRow<std::uint8_t> moved_;
    PlaneRow<float> light_;
};

} // namespace nyxe
