#include "raw/black_levels.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/median.h"
#include "base/normal.h"
#include "base/parallel.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// What the places tell where about half of the noise is cut off at 0.
struct ClippedNoise {
    float deviation = 0; // none without such places
    float black = 0;     // where the darkest of them lie
};

// A place tells by how many samples are at 0, and by how bright the others are. `cut` is where samples begin.
ClippedNoise measure_clipped_noise(const _tag_RAWImage& frame, double cut) {
    constexpr int kWidth = 64, kHeight = 32;
    constexpr double kLeast = 0.1, kMost = 0.7, kSamples = kWidth * kHeight / 4;
    std::vector<float> deviations, levels;
    for (int top = 0; top + kHeight <= frame.height; top += 4 * kHeight) // a quarter of them are enough
        for (int left = 0; left + kWidth <= frame.width; left += kWidth)
            for (int position = 0; position < 4; ++position) {
                int clipped = 0, sum = 0;
                for (int y = top + position / 2; y < top + kHeight; y += 2) {
                    const std::uint16_t* samples = frame.view().row(y) + left + position % 2;
                    for (int x = 0; x < kWidth; x += 2) {
                        clipped += samples[x] == 0;
                        sum += samples[x];
                    }
                }
                const double share = clipped / kSamples;
                if (share < kLeast || share > kMost) continue;
                const double middle = normal_middle_above(share); // of the noise, in deviations above the cut
                const double above = sum / kSamples - cut * (1 - share);
                deviations.push_back(static_cast<float>(above / cut_normal_mean(middle)));
                levels.push_back(static_cast<float>(cut + middle * deviations.back()));
            }
    constexpr float kDark = 0.25f; // whatever else the scene shows there makes both more
    return {quantile(deviations, kDark), std::max(quantile(levels, kDark), 0.0f)};
}

// All but the samples at 0, by position of the Bayer cell.
void raise(_tag_RAWImage& frame, const std::array<int, 4>& by) {
    const int white = static_cast<int>(white_level(frame.depth));
    parallel_rows(frame.height, frame.width, [&](int y) {
        std::uint16_t* row = frame.view().row(y);
        const int steps[2] = {by[y % 2 * 2], by[y % 2 * 2 + 1]};
        for (int x = 0; x < frame.width; ++x)
            row[x] = static_cast<std::uint16_t>(row[x] == 0 ? 0 : std::min(row[x] + steps[x % 2], white));
    });
    for (std::size_t i = 0; i < 4; ++i) frame.black_level[i] += static_cast<std::uint32_t>(by[i]);
}

} // namespace

void share_black_levels(std::span<_tag_RAWImage> frames) {
    std::array<std::uint32_t, 4> highest = {};
    for (const _tag_RAWImage& frame : frames)
        for (std::size_t i = 0; i < 4; ++i) highest[i] = std::max(highest[i], frame.black_level[i]);
    for (const _tag_RAWImage& frame : frames)
        for (std::size_t i = 0; i < 4; ++i)
            if (highest[i] > 2 * frame.black_level[i]) return;
    for (_tag_RAWImage& frame : frames) {
        std::array<int, 4> by;
        for (std::size_t i = 0; i < 4; ++i) by[i] = static_cast<int>(highest[i] - frame.black_level[i]);
        if (by != std::array<int, 4>{}) raise(frame, by);
    }
}

bool raise_clipped_noise(std::span<_tag_RAWImage> frames, int step) {
    const double cut = step / 2.0;
    std::vector<ClippedNoise> found; // darker exposures may have less gain, and noise does not simply follow it
    for (std::size_t i = 0; i < frames.size(); ++i) {
        const bool known = i > 0 && frames[i].sensorGain == frames[i - 1].sensorGain;
        found.push_back(known ? found.back() : measure_clipped_noise(frames[i], cut));
    }
    const auto first = std::ranges::find_if(found, [](const ClippedNoise& noise) { return noise.deviation > 0; });
    if (first == found.end()) return false;
    for (std::size_t i = 0; i < frames.size(); ++i) {
        _tag_RAWImage& frame = frames[i];
        // A camera that reports 0 gets the usual level, as one that says nothing does. Here 0 is what it meant.
        for (std::uint32_t& level : frame.black_level)
            if (2 * first->black < static_cast<float>(level)) level = 0;
        const double noise = found[i].deviation;
        if (noise <= 0) continue;
        const double black = std::accumulate(frame.black_level, frame.black_level + 4, 0.0) / 4;
        const double end = (cut - black) / noise;
        if (end <= -2) continue; // hardly any of it is cut off
        const int by = static_cast<int>(std::lround(noise * normal_density(end) / normal_share_below(end) - black));
        if (by > 0) raise(frame, {by, by, by, by});
    }
    return true;
}

} // namespace nyxe
