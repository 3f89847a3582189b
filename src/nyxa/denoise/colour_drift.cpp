#include "nyxa/denoise/colour_drift.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/between.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kArea = 64; // samples of the frame on each side

// How much a sample belongs to the shadows. What shines beside them changes more than their colours do.
class Shadows {
public:
    explicit Shadows(int depth) : limit_(static_cast<float>(1 << depth) / 16) {}
    float share(int sample) const { return std::clamp(2 - static_cast<float>(sample) / limit_, 0.0f, 1.0f); }
    bool has(int sample) const { return static_cast<float>(sample) < limit_; }

private:
    float limit_;
};

// One colour of one area.
struct Sums {
    int count = 0;
    long signal = 0;
    long noise = 0;
    long noise_squared = 0;

    void add(int noisy, int denoised) {
        ++count;
        signal += denoised;
        noise += noisy - denoised;
        noise_squared += (noisy - denoised) * (noisy - denoised);
    }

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

// What to add to the samples of each area, by position in the Bayer cell.
class Drift {
public:
    Drift(View<const std::uint16_t> noisy, View<const std::uint16_t> denoised, const Shadows& shadows)
        : shadows_(shadows), cols_((noisy.width() + kArea - 1) / kArea), rows_((noisy.height() + kArea - 1) / kArea),
          means_(static_cast<std::size_t>(4 * cols_ * rows_)) {
        parallel_each(rows_, [&](int row) {
            for (int col = 0; col < cols_; ++col) measure(noisy, denoised, row, col);
        });
    }

    // Along one row of the frame, between the centres of the areas.
    void along(int y, float* drift, int width) const {
        const auto [above, below, lower] = Between(y, rows_ * kArea, rows_);
        for (int x = 0; x < width; ++x) {
            const auto [left, right, further] = Between(x, cols_ * kArea, cols_);
            const int position = 2 * (y % 2) + x % 2;
            drift[x] =
                (1 - lower) * ((1 - further) * at(above, left, position) + further * at(above, right, position)) +
                lower * ((1 - further) * at(below, left, position) + further * at(below, right, position));
        }
    }

private:
    float at(int row, int col, int position) const {
        return means_[static_cast<std::size_t>(4 * (row * cols_ + col) + position)];
    }

    void measure(View<const std::uint16_t> noisy, View<const std::uint16_t> denoised, int row, int col) {
        const int right = std::min((col + 1) * kArea, noisy.width());
        const int bottom = std::min((row + 1) * kArea, noisy.height());
        Sums sums[4];
        for (int y = row * kArea; y < bottom; ++y) {
            const std::uint16_t* before = noisy.row(y);
            const std::uint16_t* after = denoised.row(y);
            for (int x = col * kArea; x < right; ++x)
                if (shadows_.has(after[x])) sums[2 * (y % 2) + x % 2].add(before[x], after[x]);
        }
        const int cells = (right - col * kArea) * (bottom - row * kArea) / 4;
        for (int i = 0; i < 4; ++i)
            means_[static_cast<std::size_t>(4 * (row * cols_ + col) + i)] = sums[i].drift(cells);
    }

    const Shadows& shadows_;
    int cols_;
    int rows_;
    std::vector<float> means_;
};

} // namespace

void restore_mean_colours(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised) {
    const Shadows shadows(denoised.depth);
    const Drift drift(noisy.view(), denoised.view(), shadows);
    const auto white = static_cast<float>((1 << denoised.depth) - 1);
    parallel_ranges(denoised.height, 32, [&](int begin, int end) {
        std::vector<float> row_drift(static_cast<std::size_t>(denoised.width));
        for (int y = begin; y < end; ++y) {
            drift.along(y, row_drift.data(), denoised.width);
            std::uint16_t* row = denoised.view().row(y);
            for (int x = 0; x < denoised.width; ++x) {
                const float drifted = shadows.share(row[x]) * row_drift[static_cast<std::size_t>(x)];
                row[x] = static_cast<std::uint16_t>(std::clamp(row[x] + drifted + 0.5f, 0.0f, white));
            }
        }
    });
}

} // namespace nyxe
