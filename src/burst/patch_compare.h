// What the weights of patches are found from: how a patch of one frame differs from that of the reference.
#pragma once

#include <algorithm>
#include <array>
#include <cstdlib>
#include <vector>

#include "base/parallel.h"
#include "burst/patch_cost.h"
#include "burst/patch_weights.h"

namespace nyxe::burst {

constexpr float kPatchCells = kPatch * kPatch;

inline float mean_luminance(const Luminance& image, int x, int y) {
    const cv::v_int16x8 ones = cv::v_setall_s16(1);
    cv::v_int32x4 sums = cv::v_setzero_s32();
    for (int row = 0; row < kPatch; ++row)
        for (int half = 0; half < kPatch; half += 8)
            sums = cv::v_dotprod_fast(cv::v_load(image.row(y + row) + x + half), ones, sums);
    return static_cast<float>(cv::v_reduce_sum(sums)) / kPatchCells;
}

// By position in the Bayer cell. Samples below `least` count as that, so that the darkest noise does not pass for a
// difference. Where the patches begin is given in cells.
inline std::array<PatchMeans, 4> compare_colours(View<const std::int16_t> a, int ax, int ay, View<const std::int16_t> b,
                                                 int bx, int by, int least = 1) {
    constexpr int kSamples = 2 * kPatch;
    std::array<PatchMeans, 4> means{};
    for (int odd = 0; odd < 2; ++odd) {
        std::array<int, kSamples> reference{}, other{}, difference{};
        for (int y = 0; y < kPatch; ++y) {
            const std::int16_t* p = a.row(2 * (ay + y) + odd) + 2 * ax;
            const std::int16_t* q = b.row(2 * (by + y) + odd) + 2 * bx;
            for (int x = 0; x < kSamples; ++x) {
                const int here = std::max<int>(p[x], least);
                const int there = std::max<int>(q[x], least);
                reference[x] += here;
                other[x] += there;
                difference[x] += std::abs(here - there);
            }
        }
        for (int x = 0; x < kSamples; ++x) {
            PatchMeans& colour = means[2 * odd + x % 2];
            colour.own += static_cast<float>(reference[x]) / kPatchCells;
            colour.other += static_cast<float>(other[x]) / kPatchCells;
            colour.apart += static_cast<float>(difference[x]) / kPatchCells;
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

} // namespace nyxe::burst
