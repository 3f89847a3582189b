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

float mean_luminance(const Luminance& image, int x, int y) {
    cv::v_int16x8 columns = cv::v_setzero_s16(); // 32 values of 10 bits each
    for (int row = 0; row < kPatch; ++row)
        for (int half = 0; half < kPatch; half += 8)
            columns = cv::v_add_wrap(columns, cv::v_load(image.row(y + row) + x + half));
    return static_cast<float>(cv::v_reduce_sum(columns)) / kPixels;
}

// By position in the Bayer cell. Samples below black count as 1, so that the darkest noise does not pass for a
// difference.
std::array<PatchMeans, 4> compare_colours(View<const std::int16_t> a, int ax, int ay, View<const std::int16_t> b,
                                          int bx, int by) {
    constexpr int kSamples = 2 * kPatch;
    std::array<PatchMeans, 4> means{};
    for (int odd = 0; odd < 2; ++odd) {
        std::array<int, kSamples> reference{}, other{}, difference{};
        for (int y = 0; y < kPatch; ++y) {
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
            PatchMeans& colour = means[2 * odd + x % 2];
            colour.own += static_cast<float>(reference[x]) / kPixels;
            colour.other += static_cast<float>(other[x]) / kPixels;
            colour.apart += static_cast<float>(difference[x]) / kPixels;
        }
    }
    return means;
}

// Calls visit(frame, patch, x, y, motion) for every patch, whose first cell is given.
template <class Visit> void each_patch(const PatchGrid& grid, const std::vector<Candidate>& candidates, Visit&& visit) {
    parallel_each(grid.rows, [&](int row) {
        for (std::size_t i = 0; i < candidates.size(); ++i)
            for (int col = 0; col < grid.cols; ++col) {
                const std::size_t patch = grid.index(row, col);
                visit(i, patch, col * kPatchStep, row * kPatchStep, candidates[i].motion[patch]);
            }
    });
}

} // namespace

void weigh_by_luminance(const cv::Mat& reference, const NoiseModel& noise, std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(reference.cols, reference.rows);
    const Luminance centre = view_of<const std::int16_t>(reference);
    const CornerNoise corner(reference.cols, reference.rows);
    Differences differences(candidates.size(), std::vector<Difference>(static_cast<std::size_t>(grid.count())));
    each_patch(grid, candidates, [&](std::size_t frame, std::size_t patch, int x, int y, Offset motion) {
        const Luminance other = view_of<const std::int16_t>(candidates[frame].luminance);
        const int to_x = x + motion.x, to_y = y + motion.y;
        const PatchMeans means = {mean_luminance(centre, x, y), mean_luminance(other, to_x, to_y),
                                  static_cast<float>(squared_difference<kPatch>(centre, x, y, other, to_x, to_y)) /
                                      kPixels};
        const float variance = noise.variance(std::max(means.own, 1.0f)) * corner.at(x, y);
        differences[frame][patch] = luminance_difference(means, variance);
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
    each_patch(grid, candidates, [&](std::size_t frame, std::size_t patch, int x, int y, Offset motion) {
        const std::array<PatchMeans, 4> means =
            compare_colours(reference, x, y, candidates[frame].samples, x + motion.x, y + motion.y);
        for (std::size_t k = 0; k < 4; ++k) differences[k][frame][patch] = colour_difference(means[k], noise);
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
