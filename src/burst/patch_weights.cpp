#include "burst/patch_weights.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/mat.h"
#include "base/median.h"
#include "base/parallel.h"
#include "burst/patch_cost.h"

namespace nyxe::burst {

namespace {

constexpr float kPixels = kPatch * kPatch;

// Noise grows from the centre to the corners, where lens shading is made up for by gain: from 1 to 2.
float corner_factor(const Luminance& image, int x, int y) {
    const float cx = static_cast<float>(image.width() - 1) * 0.5f;
    const float cy = static_cast<float>(image.height() - 1) * 0.5f;
    const float dx = static_cast<float>(x) - cx;
    const float dy = static_cast<float>(y) - cy;
    return 1.0f + (dx * dx + dy * dy) / (cx * cx + cy * cy);
}

int sum_luminance(const Luminance& image, int x, int y) {
    int sum = 0;
    for (int row = 0; row < kPatch; ++row) {
        const std::int16_t* p = image.row(y + row) + x;
        for (int i = 0; i < kPatch; ++i) sum += p[i];
    }
    return sum;
}

// How a patch differs from the reference.
struct Difference {
    float mean;  // of the reference
    float size;  // the mean square, in units of the noise model's variance
    float shift; // the squared difference of the means, in units of what noise of that size does to them
};
using Differences = std::vector<std::vector<Difference>>; // by frame and patch

// The part of a difference of means that something must have caused. Lamps flicker, lenses darken towards the corners,
// and where noise ends at black it lifts the mean. `noise` is the typical difference of single values.
float beyond_doubt(float shift, float mean, float noise) {
    constexpr float kFlicker = 0.02f;
    constexpr float kClippedNoise = 0.3f;
    return std::max(std::abs(shift) - kFlicker * mean - kClippedNoise * noise, 0.0f);
}

// What differences measure where nothing moves, by brightness, since no model knows every sensor. Most of a picture
// stands still, and motion and texture only add: the quiet quarter knows.
class UsualSize {
public:
    explicit UsualSize(const Differences& frames) {
        constexpr std::size_t kStep = 5; // every fifth patch will do
        std::array<std::vector<float>, kClasses> sizes;
        std::vector<float> all;
        for (const std::vector<Difference>& differences : frames)
            for (std::size_t i = 0; i < differences.size(); i += kStep) {
                sizes[class_of(differences[i].mean)].push_back(differences[i].size);
                all.push_back(differences[i].size);
            }
        const float usual = quiet(all);
        for (std::size_t i = 0; i < kClasses; ++i)
            sizes_[i] = sizes[i].size() > all.size() / 32 ? quiet(sizes[i]) : usual;
    }
    float at(float mean) const { return sizes_[class_of(mean)]; }

private:
    static constexpr std::size_t kClasses = 15; // a stop each

    static std::size_t class_of(float mean) { return std::min<std::size_t>(std::ilogb(std::max(mean, 1.0f)), 14); }
    static float quiet(std::vector<float>& sizes) {
        constexpr float kFromQuarter = 1.06f; // to the middle of patches that show nothing but noise
        return kFromQuarter * quantile(sizes, 0.25);
    }

    std::array<float, kClasses> sizes_;
};

// Faint movers hide in the noise of single pixels, but not in the mean of a patch.
float trust(const Difference& difference, const UsualSize& usual) {
    constexpr float kClearShift = 12; // counts half; noise reaches it once in 2000 patches
    const float more = std::max(difference.size - usual.at(difference.mean), 0.0f);
    const float shift = difference.shift / kClearShift;
    return 1 / (1 + more * more + shift * shift);
}

// Sums over one patch, for each position in the Bayer cell.
struct ColourSums {
    std::array<float, 4> reference{};
    std::array<float, 4> other{};
    std::array<float, 4> difference{};
};

// Samples below black count as 1, so that the darkest noise does not pass for a difference.
ColourSums compare_colours(View<const std::int16_t> a, int ax, int ay, View<const std::int16_t> b, int bx, int by) {
    ColourSums sums;
    for (int odd = 0; odd < 2; ++odd) {
        std::array<int, 2 * kPatch> reference{};
        std::array<int, 2 * kPatch> other{};
        std::array<int, 2 * kPatch> difference{};
        for (int y = 0; y < kPatch; ++y) {
            const std::int16_t* p = a.row(2 * (ay + y) + odd) + 2 * ax;
            const std::int16_t* q = b.row(2 * (by + y) + odd) + 2 * bx;
            for (int x = 0; x < 2 * kPatch; ++x) {
                const int here = std::max<int>(p[x], 1);
                const int there = std::max<int>(q[x], 1);
                reference[x] += here;
                other[x] += there;
                difference[x] += std::abs(here - there);
            }
        }
        for (int x = 0; x < 2 * kPatch; ++x) {
            sums.reference[2 * odd + x % 2] += static_cast<float>(reference[x]);
            sums.other[2 * odd + x % 2] += static_cast<float>(other[x]);
            sums.difference[2 * odd + x % 2] += static_cast<float>(difference[x]);
        }
    }
    return sums;
}

Difference colour_difference(const ColourSums& sums, const NoiseModel& noise, std::size_t position) {
    constexpr float kMeanOfSquares = 1.57f; // over the square of the mean, for noise
    const float mean = std::max(sums.difference[position] / kPixels, 1.0f);
    const float level = sums.reference[position] / kPixels;
    const float shift = beyond_doubt(sums.other[position] / kPixels - level, level, mean);
    return {level, mean * mean / sample_variance(noise, level),
            shift * shift * kPixels / (kMeanOfSquares * mean * mean)};
}

} // namespace

void weigh_by_luminance(const cv::Mat& reference, const NoiseModel& noise, std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(reference.cols, reference.rows);
    const Luminance centre = view_of<const std::int16_t>(reference);
    std::vector<std::vector<Difference>> differences(candidates.size(),
                                                     std::vector<Difference>(static_cast<std::size_t>(grid.count())));
    parallel_each(grid.rows, [&](int row) {
        for (int col = 0; col < grid.cols; ++col) {
            const int x = col * kPatchStep;
            const int y = row * kPatchStep;
            const std::size_t patch = grid.index(row, col);
            const int sum = sum_luminance(centre, x, y);
            const float mean = std::max(static_cast<float>(sum) / kPixels, 1.0f);
            const float variance = (mean * noise.slope + noise.offset) * corner_factor(centre, x, y);
            for (std::size_t i = 0; i < candidates.size(); ++i) {
                const Offset motion = candidates[i].motion[patch];
                const Luminance other = view_of<const std::int16_t>(candidates[i].luminance);
                const auto error = std::max(
                    static_cast<float>(squared_difference<kPatch>(centre, x, y, other, x + motion.x, y + motion.y)),
                    1.0f);
                const float other_mean = static_cast<float>(sum_luminance(other, x + motion.x, y + motion.y)) / kPixels;
                const float shift = beyond_doubt(other_mean - mean, mean, std::sqrt(error / kPixels));
                differences[i][patch] = {mean, error / kPixels / variance, shift * shift * kPixels * kPixels / error};
            }
        }
    });
    const UsualSize usual(differences);
    for (std::size_t i = 0; i < candidates.size(); ++i) {
        candidates[i].weights.clear();
        for (const Difference& difference : differences[i]) candidates[i].weights.push_back(trust(difference, usual));
    }
}

void weigh_by_colour(View<const std::int16_t> reference, const NoiseModel& noise, std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(reference.width() / 2, reference.height() / 2);
    // By position in the Bayer cell, whose colours are amplified differently.
    std::array<Differences, 4> differences;
    for (Differences& frames : differences)
        frames.assign(candidates.size(), std::vector<Difference>(static_cast<std::size_t>(grid.count())));
    parallel_each(grid.rows, [&](int row) {
        for (int col = 0; col < grid.cols; ++col) {
            const int x = col * kPatchStep;
            const int y = row * kPatchStep;
            const std::size_t patch = grid.index(row, col);
            for (std::size_t i = 0; i < candidates.size(); ++i) {
                const Offset motion = candidates[i].motion[patch];
                const ColourSums sums =
                    compare_colours(reference, x, y, candidates[i].samples, x + motion.x, y + motion.y);
                for (std::size_t k = 0; k < 4; ++k) differences[k][i][patch] = colour_difference(sums, noise, k);
            }
        }
    });
    for (const Differences& frames : differences) {
        const UsualSize usual(frames);
        for (std::size_t i = 0; i < candidates.size(); ++i)
            for (std::size_t patch = 0; patch < frames[i].size(); ++patch)
                candidates[i].weights[patch] = std::min(candidates[i].weights[patch], trust(frames[i][patch], usual));
    }
}

} // namespace nyxe::burst
