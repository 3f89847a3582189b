#include "raw/saturation.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <iterator>
#include <numeric>
#include <vector>

#include "base/parallel.h"
#include "raw/exposures.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kStep = 8; // every such pair of rows is looked at
constexpr int kBin = 64; // of 14 bits
constexpr int kBins = (1 << 14) / kBin;

using Counts = std::array<int, kBins>; // of the samples of one position of the Bayer cell, by brightness

std::array<Counts, 4> count_samples(const _tag_RAWImage& frame) {
    const int groups = frame.height / kStep;
    std::vector<std::array<Counts, 4>> parts(static_cast<std::size_t>((groups + 31) / 32));
    parallel_each(static_cast<int>(parts.size()), [&](int part) {
        std::array<Counts, 4>& counts = parts[static_cast<std::size_t>(part)];
        for (int group = 32 * part; group < std::min(32 * part + 32, groups); ++group)
            for (std::size_t odd = 0; odd < 2; ++odd) {
                const std::uint16_t* row = frame.view().row(group * kStep + static_cast<int>(odd));
                const auto bin = [&](int x) { return std::min<std::size_t>(row[x] / kBin, kBins - 1); }; // of 16 bits
                for (int x = 0; x + 1 < frame.width; x += 2) {
                    ++counts[2 * odd][bin(x)];
                    ++counts[2 * odd + 1][bin(x + 1)];
                }
            }
    });
    std::array<Counts, 4> sums = {};
    for (const std::array<Counts, 4>& part : parts)
        for (std::size_t position = 0; position < 4; ++position)
            std::ranges::transform(part[position], sums[position], sums[position].begin(), std::plus<>());
    return sums;
}

// From which level on samples may be full: where the brightest ones gather. 0 where they don't, or only at white.
int level_of_brightest(const Counts& counts, int clipped) {
    constexpr int kReach = 12; // bins: samples are full at slightly different levels
    constexpr int kMuch = 16;
    constexpr int kLowest = kBins / 2; // no sensor is full so early; dark pictures gather around black
    const int all = std::accumulate(counts.begin(), counts.end(), 0), few = std::max(all / 50000, 8);
    int top = kBins, above = 0;
    while (top > 0 && (above += counts[static_cast<std::size_t>(top - 1)]) < few) --top; // but for those that glow
    if (top * kBin >= clipped || top < kLowest) return 0;
    const auto peak = std::max_element(counts.begin() + top - kReach, counts.begin() + top);
    const auto below = std::find_if(std::make_reverse_iterator(peak), std::make_reverse_iterator(peak - kReach),
                                    [&](int count) { return kMuch * count < *peak; });
    if (below == std::make_reverse_iterator(peak - kReach)) return 0;
    const auto spread = peak - below.base();
    return static_cast<int>(below.base() - spread / 2 - counts.begin()) * kBin; // fewer than one of 16 lie there
}

// An even white wall gathers too. But it has its share of the light in a darker exposure, while full samples lost some.
bool lost_light(const _tag_RAWImage& brightest, const _tag_RAWImage& darker, int position, int level) {
    constexpr double kMore = 1.08; // than shutters that are a little off make
    const double share = share_of_light(darker, brightest);
    const auto at = static_cast<std::size_t>(position);
    const double black = brightest.black_level[at], dark_black = darker.black_level[at];
    double seen = 0, expected = 0;
    for (int y = position / 2; y < brightest.height; y += kStep) {
        const std::uint16_t *bright = brightest.view().row(y), *dark = darker.view().row(y);
        for (int x = position % 2; x < brightest.width; x += 2) {
            if (bright[x] < level) continue;
            expected += share * (bright[x] - black);
            seen += dark[x] - dark_black;
        }
    }
    return seen > kMore * expected;
}

} // namespace

bool whiten_full_samples(std::span<const _tag_RAWImage> frames, int burst) {
    const std::size_t darker = frames.size() - static_cast<std::size_t>(burst);
    const _tag_RAWImage& brightest = frames[darker];
    const int clipped = static_cast<int>(clipped_level(brightest.depth));
    const auto white = static_cast<std::uint16_t>(white_level(brightest.depth));
    const std::array<Counts, 4> counts = count_samples(brightest);
    std::array<int, 4> levels;
    for (int position = 0; position < 4; ++position) {
        int& level = levels[static_cast<std::size_t>(position)];
        level = level_of_brightest(counts[static_cast<std::size_t>(position)], clipped);
        if (level == 0 || !lost_light(brightest, frames[darker - 1], position, level)) level = white;
    }
    if (std::ranges::all_of(levels, [&](int level) { return level == white; })) return false;
    for (const _tag_RAWImage& frame : frames) {
        if (frame.sensorGain != brightest.sensorGain) continue; // full samples have another level there
        parallel_rows(frame.height, frame.width, [&](int y) {
            const int even = levels[static_cast<std::size_t>(y % 2 * 2)];
            const int odd = levels[static_cast<std::size_t>(y % 2 * 2 + 1)];
            std::uint16_t* row = frame.view().row(y);
            for (int x = 0; x < frame.width; ++x)
                if (row[x] >= (x % 2 == 0 ? even : odd)) row[x] = white;
        });
    }
    return true;
}

} // namespace nyxe
