#include "nyxa/denoise/colour_drift.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/between.h"
#include "base/parallel.h"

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

// One colour of one area.
struct Sums {
    int count = 0;
    long signal = 0;
    long noise = 0;
    long noise_squared = 0;

    // Where the noise reaches below black it has been cut off there, which lifts the noisy mean: the denoised one is
    // the better guess.
    float drift(int cells) const {
        if (2 * count < cells) return 0;
        const auto mean = static_cast<float>(signal) / static_cast<float>(count);
        const auto difference = static_cast<float>(noise) / static_cast<float>(count);
        const float deviation = std::sqrt(static_cast<float>(noise_squared) / static_cast<float>(count)) + 1;
        return difference * std::clamp(mean / deviation - 1, 0.0f, 1.0f);
    }
};

// Sums over every second row of an area, side by side for its columns, which makes vector code.
struct ColumnSums {
    static constexpr int kRows = 16; // of 14 bits: more squares would not fit

    std::array<int, kArea> count = {}, signal = {}, noise = {};
    std::array<std::uint32_t, kArea> noise_squared = {};

    void add(const std::uint16_t* noisy, const std::uint16_t* denoised, int width, Shadows shadows) {
        for (std::size_t x = 0; x < static_cast<std::size_t>(width); ++x) {
            const int inside = shadows.has(denoised[x]) ? 1 : 0;
            const int difference = inside * (noisy[x] - denoised[x]);
            count[x] += inside;
            signal[x] += inside * denoised[x];
            noise[x] += difference;
            noise_squared[x] += static_cast<std::uint32_t>(difference * difference);
        }
    }

    // To those of the even and of the odd columns.
    void add_to(Sums* sums) const {
        for (std::size_t x = 0; x < kArea; ++x) {
            Sums& colour = sums[x % 2];
            colour.count += count[x];
            colour.signal += signal[x];
            colour.noise += noise[x];
            colour.noise_squared += noise_squared[x];
        }
    }
};

// What to add to the samples of each area, by position in the Bayer cell.
class Drift {
public:
    Drift(View<const std::uint16_t> noisy, View<const std::uint16_t> denoised, Shadows shadows)
        : shadows_(shadows), cols_((noisy.width() + kArea - 1) / kArea), rows_((noisy.height() + kArea - 1) / kArea),
          means_(static_cast<std::size_t>(4 * cols_ * rows_)) {
        parallel_each(rows_, [&](int row) {
            for (int col = 0; col < cols_; ++col) measure(noisy, denoised, row, col);
        });
        for (int x = 0; x < noisy.width(); ++x) {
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

    void measure(View<const std::uint16_t> noisy, View<const std::uint16_t> denoised, int row, int col) {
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
        for (int i = 0; i < 4; ++i)
            means_[static_cast<std::size_t>(4 * (row * cols_ + col) + i)] = sums[i].drift(cells);
    }

    Shadows shadows_;
    int cols_;
    int rows_;
    std::vector<float> means_;
    std::vector<int> left_, right_; // for each column of the frame: where its means begin in a row of them
    std::vector<float> further_;    // and how much the right one counts
};

} // namespace

void restore_mean_colours(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised) {
    const Shadows shadows(denoised.depth);
    const Drift drift(noisy.view(), denoised.view(), shadows);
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
