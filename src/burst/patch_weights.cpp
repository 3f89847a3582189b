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

int sum_luminance(const Luminance& image, int x, int y) {
    int sum = 0;
    for (int row = 0; row < kPatch; ++row) {
        const std::int16_t* p = image.row(y + row) + x;
        for (int i = 0; i < kPatch; ++i) sum += p[i];
    }
    return sum;
}

using Differences = std::vector<std::vector<Difference>>; // by frame and patch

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

} // namespace

UsualSize weigh_by_luminance(const cv::Mat& reference, const NoiseModel& noise, std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(reference.cols, reference.rows);
    const Luminance centre = view_of<const std::int16_t>(reference);
    const CornerNoise corner(reference.cols, reference.rows);
    Differences differences(candidates.size(), std::vector<Difference>(static_cast<std::size_t>(grid.count())));
    parallel_each(grid.rows, [&](int row) {
        for (int col = 0; col < grid.cols; ++col) {
            const int x = col * kPatchStep;
            const int y = row * kPatchStep;
            const std::size_t patch = grid.index(row, col);
            const float mean = static_cast<float>(sum_luminance(centre, x, y)) / kPixels;
            const float variance = noise.variance(std::max(mean, 1.0f)) * corner.at(x, y);
            for (std::size_t i = 0; i < candidates.size(); ++i) {
                const Offset motion = candidates[i].motion[patch];
                const Luminance other = view_of<const std::int16_t>(candidates[i].luminance);
                const auto error =
                    static_cast<float>(squared_difference<kPatch>(centre, x, y, other, x + motion.x, y + motion.y));
                const float other_mean = static_cast<float>(sum_luminance(other, x + motion.x, y + motion.y)) / kPixels;
                differences[i][patch] = luminance_difference({mean, other_mean, error / kPixels, kPixels}, variance);
            }
        }
    });
    const UsualSize usual(differences);
    for (std::size_t i = 0; i < candidates.size(); ++i) {
        candidates[i].weights.clear();
        for (const Difference& difference : differences[i]) candidates[i].weights.push_back(trust(difference, usual));
    }
    return usual;
}

std::array<UsualSize, 4> weigh_by_colour(View<const std::int16_t> reference, const NoiseModel& noise,
                                         std::vector<Candidate>& candidates) {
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
                for (std::size_t k = 0; k < 4; ++k)
                    differences[k][i][patch] = colour_difference(
                        {sums.reference[k] / kPixels, sums.other[k] / kPixels, sums.difference[k] / kPixels, kPixels},
                        noise);
            }
        }
    });
    const std::array<UsualSize, 4> usual = {UsualSize(differences[0]), UsualSize(differences[1]),
                                            UsualSize(differences[2]), UsualSize(differences[3])};
    for (std::size_t k = 0; k < 4; ++k)
        for (std::size_t i = 0; i < candidates.size(); ++i)
            for (std::size_t patch = 0; patch < differences[k][i].size(); ++patch)
                candidates[i].weights[patch] =
                    std::min(candidates[i].weights[patch], trust(differences[k][i][patch], usual[k]));
    return usual;
}

} // namespace nyxe::burst
