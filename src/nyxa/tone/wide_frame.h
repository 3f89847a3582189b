// A linear Bayer frame of wide range: CV_32SC1, white at 2^18.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include <opencv2/core.hpp>

#include "base/bayer.h"

namespace nyxe {

// The samples of a 2 x 2 square, 0..1.
struct Cell {
    float r, g_on_red, g_on_blue, b;

    // Of the colours as the eye sees them, 0..1. Gray counts as what it is, and no colour as more than its brightest
    // sample: lights of that colour would come out darker.
    float luminance() const { return std::min(seen(1.2793f), std::max(std::max(r, (g_on_red + g_on_blue) / 2), b)); }

    // The plain way: blue has more than its share, so that gray counts as an eighth brighter.
    float plain_luminance() const { return std::min(seen(1.4795f), 1.0f); }

    // It leans toward the brightest channel, which clips first.
    float seen(float blue_by_blue) const {
        const float g = (g_on_red + g_on_blue) / 2;
        const float seen_r = std::clamp(1.6328f * r - 0.6172f * g - 0.0156f * b, 0.0f, 1.0f);
        const float seen_g = std::clamp(-0.1719f * r + 1.3828f * g - 0.2109f * b, 0.0f, 1.0f);
        const float seen_b = std::clamp(0.1250f * r - 0.4043f * g + blue_by_blue * b, 0.0f, 1.0f);
        return (7 * std::max(std::max(seen_r, seen_g), seen_b) + 3 * (seen_r + seen_g + seen_b)) / 16;
    }

    // How much two greens differ, as a share of their sum, to the fourth power: little for noise, near 1 where an edge
    // runs between them.
    static float contrast(float green, float other) {
        const float share = (green - other) / (green + other + 0x1p-14f);
        return share * share * share * share;
    }
    float contrast() const { return contrast(g_on_red, g_on_blue); }
};

// One row of the frame's cells.
class CellRow {
public:
    CellRow(const cv::Mat& frame, int y, int bayer) {
        const std::array<int, 4> positions = bayer_positions(bayer);
        for (std::size_t channel = 0; channel < 4; ++channel)
            samples_[channel] = frame.ptr<std::int32_t>(2 * y + positions[channel] / 2) + positions[channel] % 2;
    }

    Cell operator[](int x) const { return {at(kRed, x), at(kGreenOnRed, x), at(kGreenOnBlue, x), at(kBlue, x)}; }

private:
    float at(BayerChannel channel, int x) const { return static_cast<float>(samples_[channel][2 * x]) * 0x1p-18f; }

    const std::int32_t* samples_[4];
};

} // namespace nyxe
