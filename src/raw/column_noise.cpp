#include "raw/column_noise.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "base/median.h"
#include "base/parallel.h"
#include "raw/exposures.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

constexpr int kStrip = 64; // rows that are looked at together

// How far each column lies above black, in every so many strips of the frame.
class ColumnMeans {
public:
    ColumnMeans(const _tag_RAWImage& frame, int step)
        : width_(static_cast<std::size_t>(frame.width)), strips_(frame.height / (step * kStrip)),
          means_(static_cast<std::size_t>(strips_) * width_) {
        parallel_each(strips_, [&](int strip) {
            std::vector<std::uint32_t> sums(width_);
            for (int y = 0; y < kStrip; ++y) {
                const std::uint16_t* samples = frame.view().row(strip * step * kStrip + y);
                for (std::size_t x = 0; x < width_; ++x) sums[x] += samples[x];
            }
            const auto black = [&](std::size_t x) {
                return static_cast<float>(frame.black_level[x % 2] + frame.black_level[2 + x % 2]) / 2;
            };
            const float even = black(0), odd = black(1);
            float* means = &means_[static_cast<std::size_t>(strip) * width_];
            for (std::size_t x = 0; x < width_; ++x)
                means[x] = static_cast<float>(sums[x]) / kStrip - (x % 2 == 0 ? even : odd);
        });
    }

    int strips() const { return strips_; }
    std::size_t width() const { return width_; }
    const float* strip(int i) const { return &means_[static_cast<std::size_t>(i) * width_]; }

private:
    std::size_t width_;
    int strips_;
    std::vector<float> means_;
};

// The mean of the values around each one, of columns that have the same colours.
std::vector<float> smooth(const float* values, std::size_t width, int reach) {
    std::vector<double> sums(width + 2);
    for (std::size_t x = 0; x < width; ++x) sums[x + 2] = sums[x] + values[x];
    std::vector<float> means(width);
    for (int x = 0; x < static_cast<int>(width); ++x) {
        const int left = std::min(reach, x) / 2, right = std::min(reach, static_cast<int>(width) - 1 - x) / 2;
        const auto begin = static_cast<std::size_t>(x - 2 * left), end = static_cast<std::size_t>(x + 2 * right + 2);
        means[static_cast<std::size_t>(x)] = static_cast<float>((sums[end] - sums[begin]) / (left + right + 1));
    }
    return means;
}

// What black is in each column, as the darker exposures show it beside their share of the light.
struct Columns {
    explicit Columns(std::size_t width) : black(width), weights(width, 1e-9f), bright(width) {}

    void add(const ColumnMeans& darker, const ColumnMeans& brightest, float share);

    std::vector<float> black;   // times the weight, while exposures are added
    std::vector<float> weights; // by what the noise of the samples leaves of certainty: 1 / variance
    std::vector<float> bright;  // what the brightest exposure shows there, beside the columns around
};

void Columns::add(const ColumnMeans& darker, const ColumnMeans& brightest, float share) {
    constexpr int kReach = 32;       // columns that a hand moves between two frames
    constexpr float kMostLight = 80; // in the darker one
    constexpr float kMostMore = 100; // than its share: beyond it a lamp has moved
    std::vector<float> changes;      // between strips, whose offsets are the same
    for (int i = 1; i < darker.strips(); i += 2)
        for (std::size_t x = 0; x < black.size(); x += 5)
            changes.push_back(std::abs(darker.strip(i)[x] - darker.strip(i - 1)[x]));
    const float noise = 1.05f * median(changes);
    for (int i = 0; i < darker.strips(); ++i) {
        const float *dark = darker.strip(i), *own = brightest.strip(i);
        const std::vector<float> around = smooth(own, black.size(), kReach);
        const std::vector<float> dark_around = smooth(dark, black.size(), kReach);
        for (std::size_t x = 0; x < black.size(); ++x) {
            const DarkerSample shown(dark_around[x], around[x], share);
            if (shown.light > kMostLight || std::abs(shown.black) > kMostMore) continue;
            const float edge = share * (own[x] - around[x]); // which may lie elsewhere in the darker one
            const float weight = 1 / (noise * noise + edge * edge + 1);
            weights[x] += weight;
            black[x] += weight * DarkerSample(dark[x], own[x], share).black;
            bright[x] += weight * (own[x] - around[x]);
        }
    }
}

Columns measure(std::span<const _tag_RAWImage> frames, std::size_t darker, int step) {
    constexpr float kLargestShare = 0.5f;
    const _tag_RAWImage& brightest = frames[darker];
    const ColumnMeans bright(brightest, step);
    Columns columns(bright.width());
    for (std::size_t i = 0; i < darker; ++i) {
        const float share = share_of_light(frames[i], brightest);
        if (share < kLargestShare) columns.add({frames[i], step}, bright, share);
    }
    for (std::size_t x = 0; x < columns.black.size(); ++x) {
        columns.black[x] /= columns.weights[x];
        columns.bright[x] /= columns.weights[x];
    }
    return columns;
}

float deviation(std::vector<float> values) {
    for (float& value : values) value = std::abs(value);
    return 1.4826f * median(values);
}

// How columns stand out beside those around them.
struct Offsets {
    explicit Offsets(const Columns& columns) : beside_others(columns.black) {
        constexpr int kAround = 64;
        const float most = 4 * deviation(columns.black) + 1; // a single bad column counts no more
        std::vector<float> values = columns.black;
        for (float& value : values) value = std::clamp(value, -most, most);
        values = smooth(values.data(), values.size(), kAround);
        for (std::size_t x = 0; x < values.size(); ++x) beside_others[x] -= values[x];
        range = quantile(values, 0.9) - quantile(values, 0.1);
    }

    std::vector<float> beside_others;
    float range; // of wide parts of the sensor
};

// Offsets show in the brightest exposure too. Upright slats, which the hand has moved between the two, do not.
bool show_in_all(const Columns& columns, const Offsets& found) {
    constexpr float kLeast = 0.4f;
    float product = 0, power = 0;
    for (std::size_t x = 0; x < columns.black.size(); ++x) {
        const float offset = found.beside_others[x];
        product += offset * columns.bright[x];
        power += offset * offset;
    }
    return product > kLeast * power;
}

// What surely is an offset of each column, where most have one.
std::vector<int> common_offsets(const Columns& columns, const Offsets& found) {
    constexpr float kUneven = 24; // between wide parts of the sensor
    constexpr float kPlain = 1.6f, kLeast = 6;
    std::vector<float> errors;
    for (const float weight : columns.weights) errors.push_back(1 / weight);
    const float error = std::sqrt(median(errors)), size = deviation(found.beside_others);
    std::vector<int> offsets(columns.black.size());
    const bool plain = size > std::max(kPlain * error, kLeast) && show_in_all(columns, found);
    if (!plain && found.range < kUneven) return offsets;
    const float power = std::max(size * size - error * error, found.range * found.range);
    for (std::size_t x = 0; x < offsets.size(); ++x)
        offsets[x] = static_cast<int>(std::lround(columns.black[x] * power / (power + 1 / columns.weights[x])));
    return offsets;
}

// An even sensor may have a few columns that glow. An edge of the scene may look like one, but less, and with its
// neighbours.
void add_glowing(const Columns& columns, const Offsets& found, std::vector<int>& offsets) {
    constexpr float kGlow = 64, kAlone = 3, kSure = 5; // standard deviations
    const std::vector<float>& values = found.beside_others;
    for (std::size_t x = 2; x + 2 < values.size(); ++x) {
        float neighbours = 0;
        for (const std::size_t other : {x - 2, x - 1, x + 1, x + 2})
            neighbours = std::max(neighbours, std::abs(values[other]));
        const float chance = kSure / std::sqrt(columns.weights[x]);
        if (offsets[x] == 0 && std::abs(values[x]) > std::max({kGlow, kAlone * neighbours, chance}))
            offsets[x] = static_cast<int>(std::lround(values[x]));
    }
}

} // namespace

bool calm_column_noise(std::span<const _tag_RAWImage> frames, int burst) {
    const std::size_t darker = frames.size() - static_cast<std::size_t>(burst);
    std::vector<int> offsets;
    for (const int step : {4, 1}) { // some of the strips tell whether it is worth while
        const Columns columns = measure(frames, darker, step);
        const Offsets found(columns);
        offsets = common_offsets(columns, found);
        add_glowing(columns, found, offsets);
        if (std::ranges::all_of(offsets, [](int offset) { return offset == 0; })) return false;
    }
    const int clipped = static_cast<int>(clipped_level(frames[0].depth));
    parallel_rows(frames[0].height, frames[0].width * static_cast<int>(frames.size()), [&](int y) {
        for (const _tag_RAWImage& frame : frames) {
            std::uint16_t* row = frame.view().row(y);
            for (std::size_t x = 0; x < offsets.size(); ++x)
                if (row[x] < clipped) row[x] = static_cast<std::uint16_t>(std::clamp(row[x] - offsets[x], 0, clipped));
        }
    });
    return true;
}

} // namespace nyxe
