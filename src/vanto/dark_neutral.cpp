/*
 * Pulls the four samples of each dark Bayer cell toward the cell's weighted brightness. A table
 * made once per call gives the share of gray by 12-bit brightness, falling to 0 at a limit that
 * depends on `level`. Brighter cells stay as they are, and so does an odd last row or column.
 */
#include "vanto/dark_neutral.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>

#include "base/bayer.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kMostCells = 126; // 12-bit levels that may be dark

// Encoded brightness by 12-bit level, as far as it matters here: 63 straight pieces cover the range.
float encode(int level) {
    // Level 126 lies at 1.94, between 12 and 25, which gives 24.2 / 255. Levels from 260 on would
    // read past the last point.
    constexpr float kPoints[] = {0, 12, 25, 40, 55};
    const float place = static_cast<float>(level) * 63 / 4095;
    const auto first = static_cast<std::size_t>(place);
    return (kPoints[first] + (kPoints[first + 1] - kPoints[first]) * (place - static_cast<float>(first))) / 255;
}

// The share of gray in each level; 0 from somewhere on.
std::array<float, kMostCells + 1> make_shares(int level) {
    const auto strength = static_cast<float>(level);
    float limit = level > 79 ? ((strength - 80) * 0.6f + 20) / 255 : 20 / 255.0f;
    // Level 100 asks for 32 / 255 but gets 24.2 / 255, so the shares reach 0 by the last entry and
    // cells beyond the table join without a jump.
    limit = std::min(limit, encode(kMostCells));
    const float most = level > 79 ? 1 : strength * 0.01f + 0.2f;
    std::array<float, kMostCells + 1> shares;
    for (int i = 0; i <= kMostCells; ++i)
        shares[static_cast<std::size_t>(i)] = std::max(most * (1 - encode(i) / limit), 0.0f);
    return shares;
}

} // namespace

void neutralise_dark(View<std::uint16_t> frame, int bayer, int depth, int level) {
    if (level < 1) return;
    const std::array<float, kMostCells + 1> shares = make_shares(std::min(level, 100));
    // With green counted twice these add up to 1, so a gray cell keeps its value.
    constexpr float kColours[3] = {216 / 512.0f, 117 / 512.0f, 62 / 512.0f}; // each of the two greens
    const std::array<float, 4> weights = bayer_spread(kColours, bayer);
    const float to_12_bits = std::exp2(static_cast<float>(12 - depth));
    parallel_rows(frame.height() / 2, 2 * frame.width(), [&](int y) {
        std::uint16_t* rows[2] = {frame.row(2 * y), frame.row(2 * y + 1)};
        for (int x = 0; x + 1 < frame.width(); x += 2) {
            float light = 0;
            for (std::size_t i = 0; i < 4; ++i) light += weights[i] * static_cast<float>(rows[i / 2][x + i % 2]);
            // At 14 bits, a brightness of 400 reads entry 100.
            const auto at = static_cast<std::size_t>(light * to_12_bits);
            if (at >= shares.size()) continue;
            for (std::size_t i = 0; i < 4; ++i) {
                std::uint16_t& sample = rows[i / 2][x + i % 2];
                const auto own = static_cast<float>(sample);
                // Shares lie in 0..1, so the result stays between the sample and `light`, which
                // was summed before any sample changed.
                sample = static_cast<std::uint16_t>(own + (light - own) * shares[at] + 0.5f);
            }
        }
    });
}

} // namespace nyxe
