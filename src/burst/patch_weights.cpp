#include "burst/patch_weights.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/mat.h"
#include "base/parallel.h"
#include "burst/patch_cost.h"

namespace nyxe::burst {

namespace {

constexpr float kPixels = kPatch * kPatch;

using Differences = std::vector<std::vector<Difference>>; // by frame and patch

// Sums over cells of the reference and of a frame.
struct LuminanceSums {
    int reference = 0, other = 0;
    std::int64_t squares = 0; // of the differences

    void add(const LuminanceSums& more) {
        reference += more.reference;
        other += more.other;
        squares += more.squares;
    }
};

int sum_luminance(const Luminance& image, int x, int y) {
    cv::v_int16x8 columns = cv::v_setzero_s16(); // eight values of 10 bits each
    for (int row = 0; row < kPatchStep; ++row) columns = cv::v_add_wrap(columns, cv::v_load(image.row(y + row) + x));
    return cv::v_reduce_sum(columns);
}

// The same for each position in the Bayer cell, with the differences' sizes.
struct ColourSums {
    std::array<int, 4> reference{}, other{}, difference{};

    void add(const ColourSums& more) {
        for (std::size_t k = 0; k < 4; ++k) {
            reference[k] += more.reference[k];
            other[k] += more.other[k];
            difference[k] += more.difference[k];
        }
    }
};

// Samples below black count as 1, so that the darkest noise does not pass for a difference.
ColourSums compare_colours(View<const std::int16_t> a, int ax, int ay, View<const std::int16_t> b, int bx, int by) {
    constexpr int kSamples = 2 * kPatchStep;
    ColourSums sums;
    for (int odd = 0; odd < 2; ++odd) {
        std::array<int, kSamples> reference{}, other{}, difference{};
        for (int y = 0; y < kPatchStep; ++y) {
            const std::int16_t* p = a.row(2 * (ay + y) + odd) + 2 * ax;
            const std::int16_t* q = b.row(2 * (by + y) + odd) + 2 * bx;
            for (int x = 0; x < kSamples; ++x) {
                const int here = std::max<int>(p[x], 1);
                const int there = std::max<int>(q[x], 1);
                reference[x] += here;
                other[x] += there;
                difference[x] += std::abs(here - there);
            }
        }
        for (int x = 0; x < kSamples; ++x) {
            sums.reference[2 * odd + x % 2] += reference[x];
            sums.other[2 * odd + x % 2] += other[x];
            sums.difference[2 * odd + x % 2] += difference[x];
        }
    }
    return sums;
}

// Calls take(frame, patch, x, y, sums) for every patch, whose first cell is given. measure(candidate, x, y, motion)
// returns the sums over a quarter of it.
template <class Sums, class Measure, class Take>
void measure_patches(const PatchGrid& grid, const std::vector<Candidate>& candidates, Measure&& measure, Take&& take) {
    parallel_ranges(grid.rows, kBand, [&](int begin, int end) {
        for (std::size_t i = 0; i < candidates.size(); ++i) {
            Quarters<Sums> quarters(grid);
            for (int row = begin; row < end; ++row)
                for (int col = 0; col < grid.cols; ++col) {
                    const std::size_t patch = grid.index(row, col);
                    const Offset motion = candidates[i].motion[patch];
                    Sums sums;
                    quarters.visit(
                        row, col, motion, [&](int x, int y) { return measure(candidates[i], x, y, motion); },
                        [&](const Sums& quarter) { sums.add(quarter); });
                    take(i, patch, col * kPatchStep, row * kPatchStep, sums);
                }
        }
    });
}

} // namespace

void weigh_by_luminance(const cv::Mat& reference, const NoiseModel& noise, std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(reference.cols, reference.rows);
    const Luminance centre = view_of<const std::int16_t>(reference);
    const CornerNoise corner(reference.cols, reference.rows);
    Differences differences(candidates.size(), std::vector<Difference>(static_cast<std::size_t>(grid.count())));
    measure_patches<LuminanceSums>(
        grid, candidates,
        [&](const Candidate& candidate, int x, int y, Offset motion) {
            const Luminance other = view_of<const std::int16_t>(candidate.luminance);
            return LuminanceSums{sum_luminance(centre, x, y), sum_luminance(other, x + motion.x, y + motion.y),
                                 squared_difference<kPatchStep>(centre, x, y, other, x + motion.x, y + motion.y)};
        },
        [&](std::size_t frame, std::size_t patch, int x, int y, const LuminanceSums& sums) {
            const float mean = static_cast<float>(sums.reference) / kPixels;
            const float variance = noise.variance(std::max(mean, 1.0f)) * corner.at(x, y);
            differences[frame][patch] = luminance_difference(
                {mean, static_cast<float>(sums.other) / kPixels, static_cast<float>(sums.squares) / kPixels}, variance);
        });
    const UsualSize usual(differences);
    parallel_each(static_cast<int>(candidates.size()), [&](int frame) {
        const auto i = static_cast<std::size_t>(frame);
        candidates[i].weights.clear();
        for (const Difference& difference : differences[i]) candidates[i].weights.push_back(trust(difference, usual));
    });
}

void weigh_by_colour(View<const std::int16_t> reference, const NoiseModel& noise, std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(reference.width() / 2, reference.height() / 2);
    // By position in the Bayer cell, whose colours are amplified differently.
    std::array<Differences, 4> differences;
    for (Differences& frames : differences)
        frames.assign(candidates.size(), std::vector<Difference>(static_cast<std::size_t>(grid.count())));
    measure_patches<ColourSums>(
        grid, candidates,
        [&](const Candidate& candidate, int x, int y, Offset motion) {
            return compare_colours(reference, x, y, candidate.samples, x + motion.x, y + motion.y);
        },
        [&](std::size_t frame, std::size_t patch, int, int, const ColourSums& sums) {
            const auto mean = [](int sum) { return static_cast<float>(sum) / kPixels; };
            for (std::size_t k = 0; k < 4; ++k)
                differences[k][frame][patch] =
                    colour_difference({mean(sums.reference[k]), mean(sums.other[k]), mean(sums.difference[k])}, noise);
        });
    std::array<UsualSize, 4> usual;
    parallel_each(4, [&](int colour) {
        const auto k = static_cast<std::size_t>(colour);
        usual[k] = UsualSize(differences[k]);
    });
    parallel_each(static_cast<int>(candidates.size()), [&](int frame) {
        const auto i = static_cast<std::size_t>(frame);
        for (std::size_t k = 0; k < 4; ++k)
            for (std::size_t patch = 0; patch < candidates[i].weights.size(); ++patch)
                candidates[i].weights[patch] =
                    std::min(candidates[i].weights[patch], trust(differences[k][i][patch], usual[k]));
    });
}

} // namespace nyxe::burst
