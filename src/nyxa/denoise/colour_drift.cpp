#include "nyxa/denoise/colour_drift.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/bayer.h"
#include "base/between.h"
#include "base/normal.h"
#include "base/parallel.h"
#include "nyxa/denoise/noisy_areas.h"
#include "nyxa/denoise/sample_lanes.h"

namespace nyxe {

namespace {

constexpr int kArea = 64; // samples of the frame on each side

// How much a sample belongs to the shadows. What shines beside them changes more than their colours do.
class Shadows {
public:
    explicit Shadows(int depth) : limit_(1 << depth >> 4) {}
    float share(int sample) const {
        return std::clamp(2 - static_cast<float>(sample) / static_cast<float>(limit_), 0.0f, 1.0f);
    }
    bool has(int sample) const { return sample < limit_; }

private:
    int limit_;
};

// One position of the Bayer cell in one area.
struct Sums {
    int count = 0;
    int black = 0; // noisy samples where the noise is cut off
    long signal = 0;
    long signal_squared = 0;
    long noise = 0;
    long noise_squared = 0;

    void operator+=(const Sums& other) {
        count += other.count;
        black += other.black;
        signal += other.signal;
        signal_squared += other.signal_squared;
        noise += other.noise;
        noise_squared += other.noise_squared;
    }

    float mean() const { return static_cast<float>(signal) / static_cast<float>(count); }
    float drift() const { return static_cast<float>(noise) / static_cast<float>(count); }
    float deviation() const { return std::sqrt(static_cast<float>(noise_squared) / static_cast<float>(count)) + 1; }

    // What the area shows, beside its noise. Both are variances.
    float unevenness() const {
        const float noise_power = deviation() * deviation();
        return std::max(static_cast<float>(signal_squared) / static_cast<float>(count) - mean() * mean(), 0.0f) /
               noise_power;
    }

    // Noise that is cut off lifts the mean. By how much of it there is one knows where its middle lies.
    float drift_before_cut() const {
        constexpr double kMost = 0.7; // nothing is darker than black
        const double middle = normal_middle_above(std::min(static_cast<double>(black) / count, kMost));
        return static_cast<float>((mean() + drift()) * middle / cut_normal_mean(middle)) - mean();
    }
};

// One colour in the areas where noise reaches below black. What so few of them tell is uncertain: they share it with
// those around them.
struct DarkAreas {
    DarkAreas(int cols, int rows) : drift(cols, rows), share(cols, rows), least(cols, rows) {}

    void set(int x, int y, const Sums& sums, int cells) {
        constexpr float kUnknown = 1e9f;
        constexpr float kCutNoise = 2.5f; // of the variance: less certain than the mean of whole noise
        constexpr float kUneven = 10;     // black things beside brighter ones tell little
        drift.noise.row(y)[x] = kUnknown;
        if (2 * sums.count < cells) return;
        const float deviation = sums.deviation();
        drift.value.row(y)[x] = sums.drift_before_cut();
        const float uneven = kUneven * sums.unevenness();
        drift.noise.row(y)[x] =
            kCutNoise * deviation * deviation * (1 + uneven * uneven) / static_cast<float>(sums.count);
        least.row(y)[x] = std::min(kBlack - sums.mean(), 0.0f);
        share.row(y)[x] = std::clamp(2 - sums.mean() / deviation, 0.0f, 1.0f);
    }

    // As far as it is no chance, after the areas have shared what they know.
    float sure_drift(int x, int y) const {
        constexpr float kLeft = 1 / 16.0f; // of the variance
        const float value = drift.value.row(y)[x], power = value * value;
        return std::max(value * power / (power + kLeft * drift.noise.row(y)[x]), least.row(y)[x]);
    }

    NoisyAreas drift;
    NoisyAreas::Plane share; // of this drift; the rest is what the area's own noise tells
    NoisyAreas::Plane least; // drift: black is left as it is, since tone curves magnify its differences
};

// Sums over every second row of an area, side by side for its columns, which makes vector code.
struct ColumnSums {
    static constexpr int kRows = 16; // of 14 bits: more squares would not fit

    std::array<int, kArea> count = {}, black = {}, signal = {}, noise = {};
    std::array<std::uint32_t, kArea> signal_squared = {}, noise_squared = {};

    void add(const std::uint16_t* noisy, const std::uint16_t* denoised, int width, Shadows shadows) {
        for (std::size_t x = 0; x < static_cast<std::size_t>(width); ++x) {
            const int inside = shadows.has(denoised[x]) ? 1 : 0;
            const int difference = inside * (noisy[x] - denoised[x]);
            count[x] += inside;
            black[x] += noisy[x] == 0 ? inside : 0;
            signal[x] += inside * denoised[x];
            signal_squared[x] += static_cast<std::uint32_t>(inside * denoised[x] * denoised[x]);
            noise[x] += difference;
            noise_squared[x] += static_cast<std::uint32_t>(difference * difference);
        }
    }

    // To those of the even and of the odd columns.
    void add_to(Sums* sums) const {
        for (std::size_t x = 0; x < kArea; ++x) {
            Sums& colour = sums[x % 2];
            colour.count += count[x];
            colour.black += black[x];
            colour.signal += signal[x];
            colour.signal_squared += signal_squared[x];
            colour.noise += noise[x];
            colour.noise_squared += noise_squared[x];
        }
    }
};

// What to add to the samples of each area, by position in the Bayer cell.
class Drift {
public:
    Drift(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, Shadows shadows)
        : shadows_(shadows), cols_((noisy.width + kArea - 1) / kArea), rows_((noisy.height + kArea - 1) / kArea),
          means_(static_cast<std::size_t>(4 * cols_ * rows_)), dark_(3, {cols_, rows_}) {
        constexpr int kColours[] = {0, 1, 2};
        const std::array<int, 4> colours = bayer_spread(kColours, noisy.bayer);
        parallel_each(rows_, [&](int row) {
            for (int col = 0; col < cols_; ++col) measure(noisy.view(), denoised.view(), row, col, colours);
            for (DarkAreas& dark : dark_) dark.drift.end_row(row);
        });
        constexpr float kFarthest = 9; // deviations squared
        for (DarkAreas& dark : dark_) calm_light(dark.drift, cols_, rows_, kFarthest);
        for (std::size_t i = 0; i < means_.size(); ++i) {
            const int area = static_cast<int>(i / 4), x = area % cols_, y = area / cols_;
            const DarkAreas& dark = dark_[static_cast<std::size_t>(colours[i % 4])];
            means_[i] += dark.share.row(y)[x] * (dark.sure_drift(x, y) - means_[i]);
        }
        for (int x = 0; x < noisy.width; ++x) {
            const auto [left, right, further] = Between(x, cols_ * kArea, cols_);
            left_.push_back(4 * left + x % 2);
            right_.push_back(4 * right + x % 2);
            further_.push_back(further);
        }
    }

    // Along one row of the frame, between the centres of the areas.
    void along(int y, std::vector<float>& drift) const {
        const auto [above, below, lower] = Between(y, rows_ * kArea, rows_);
        const float *upper = means_of(above) + 2 * (y % 2), *under = means_of(below) + 2 * (y % 2);
        const int *left = left_.data(), *right = right_.data();
        const float* further = further_.data();
        float* out = drift.data();
        const std::size_t width = left_.size();
        const float share = lower;
        for (std::size_t x = 0; x < width; ++x)
            out[x] = (1 - share) * ((1 - further[x]) * upper[left[x]] + further[x] * upper[right[x]]) +
                     share * ((1 - further[x]) * under[left[x]] + further[x] * under[right[x]]);
    }

private:
    const float* means_of(int row) const { return means_.data() + static_cast<std::ptrdiff_t>(4) * row * cols_; }

    void measure(View<const std::uint16_t> noisy, View<const std::uint16_t> denoised, int row, int col,
                 const std::array<int, 4>& colours) {
        const int left = col * kArea, width = std::min(kArea, noisy.width() - left);
        const int bottom = std::min((row + 1) * kArea, noisy.height());
        Sums sums[4];
        for (int top = row * kArea; top < bottom; top += 2 * ColumnSums::kRows)
            for (const int odd : {0, 1}) {
                ColumnSums columns;
                for (int y = top + odd; y < std::min(top + 2 * ColumnSums::kRows, bottom); y += 2)
                    columns.add(noisy.row(y) + left, denoised.row(y) + left, width, shadows_);
                columns.add_to(sums + 2 * odd);
            }
        const int cells = width * (bottom - row * kArea) / 4;
        Sums rgb[3];
        for (std::size_t i = 0; i < 4; ++i) {
            rgb[colours[i]] += sums[i];
            if (2 * sums[i].count >= cells)
                means_[static_cast<std::size_t>(4 * (row * cols_ + col)) + i] = sums[i].drift();
        }
        for (std::size_t i = 0; i < 3; ++i) dark_[i].set(col, row, rgb[i], i == 1 ? 2 * cells : cells);
    }

    Shadows shadows_;
    int cols_;
    int rows_;
    std::vector<float> means_;
    std::vector<DarkAreas> dark_;   // of red, green and blue
    std::vector<int> left_, right_; // for each column of the frame: where its means begin in a row of them
    std::vector<float> further_;    // and how much the right one counts
};

} // namespace

void restore_mean_colours(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised) {
    const Shadows shadows(denoised.depth);
    const Drift drift(noisy, denoised, shadows);
    const auto white = static_cast<float>((1 << denoised.depth) - 1);
    parallel_ranges(denoised.height, 32, [&](int begin, int end) {
        std::vector<float> row_drift(static_cast<std::size_t>(denoised.width));
        for (int y = begin; y < end; ++y) {
            drift.along(y, row_drift);
            std::uint16_t* row = denoised.view().row(y);
            const float* more = row_drift.data();
            for (int x = 0; x < denoised.width; ++x)
                row[x] = static_cast<std::uint16_t>(
                    static_cast<int>(std::clamp(row[x] + shadows.share(row[x]) * more[x] + 0.5f, 0.0f, white)));
        }
    });
}

} // namespace nyxe
