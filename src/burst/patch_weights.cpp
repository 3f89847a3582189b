#include "burst/patch_weights.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "base/mat.h"
#include "base/parallel.h"
#include "burst/patch_cost.h"

namespace nyxe {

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

float mean_luminance(const Luminance& image, int x, int y) {
    int sum = 0;
    for (int row = 0; row < kPatch; ++row) {
        const std::int16_t* p = image.row(y + row) + x;
        for (int i = 0; i < kPatch; ++i) sum += p[i];
    }
    return static_cast<float>(sum) / kPixels;
}

// Sums over one patch, for each position in the Bayer cell.
struct ColourSums {
    std::array<float, 4> reference{};
    std::array<float, 4> difference{};
};

// Samples below black count as 1, so that the darkest noise does not pass for a difference.
ColourSums compare_colours(View<const std::int16_t> a, int ax, int ay, View<const std::int16_t> b, int bx, int by) {
    ColourSums sums;
    for (int odd = 0; odd < 2; ++odd) {
        std::array<int, 2 * kPatch> reference{};
        std::array<int, 2 * kPatch> difference{};
        for (int y = 0; y < kPatch; ++y) {
            const std::int16_t* p = a.row(2 * (ay + y) + odd) + 2 * ax;
            const std::int16_t* q = b.row(2 * (by + y) + odd) + 2 * bx;
            for (int x = 0; x < 2 * kPatch; ++x) {
                const int here = std::max<int>(p[x], 1);
                reference[x] += here;
                difference[x] += std::abs(here - std::max<int>(q[x], 1));
            }
        }
        for (int x = 0; x < 2 * kPatch; ++x) {
            sums.reference[2 * odd + x % 2] += static_cast<float>(reference[x]);
            sums.difference[2 * odd + x % 2] += static_cast<float>(difference[x]);
        }
    }
    return sums;
}

// What the colour that agrees least deserves, for a patch whose luminance has the weight `weight`.
float colour_weight(const ColourSums& sums, const NoiseModel& noise, float weight) {
    float least = 1.0f;
    for (int k = 0; k < 4; ++k) {
        const float variance = sample_variance(noise, sums.reference[k] / kPixels) * weight;
        const float mean = sums.difference[k] / kPixels;
        least = std::min(least, variance / (mean * mean + variance));
    }
    return least;
}

} // namespace

void weigh_by_luminance(const cv::Mat& reference, const NoiseModel& noise, std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(reference.cols, reference.rows);
    const Luminance centre = view_of<const std::int16_t>(reference);
    for (Candidate& candidate : candidates) candidate.weights.resize(static_cast<std::size_t>(grid.count()));
    parallel_each(grid.rows, [&](int row) {
        for (int col = 0; col < grid.cols; ++col) {
            const int x = col * kPatchStep;
            const int y = row * kPatchStep;
            const float mean = std::max(mean_luminance(centre, x, y), 1.0f);
            const float variance = (mean * noise.slope + noise.offset) * corner_factor(centre, x, y);
            for (Candidate& candidate : candidates) {
                const Offset motion = candidate.motion[grid.index(row, col)];
                const Luminance other = view_of<const std::int16_t>(candidate.luminance);
                const auto error =
                    static_cast<float>(squared_difference<kPatch>(centre, x, y, other, x + motion.x, y + motion.y));
                candidate.weights[grid.index(row, col)] = variance / (variance + error / kPixels);
            }
        }
    });
}

void weigh_by_colour(View<const std::int16_t> reference, const NoiseModel& noise, std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(reference.width() / 2, reference.height() / 2);
    parallel_each(grid.rows, [&](int row) {
        for (int col = 0; col < grid.cols; ++col) {
            const int x = col * kPatchStep;
            const int y = row * kPatchStep;
            for (Candidate& candidate : candidates) {
                const Offset motion = candidate.motion[grid.index(row, col)];
                float& weight = candidate.weights[grid.index(row, col)];
                weight = colour_weight(compare_colours(reference, x, y, candidate.samples, x + motion.x, y + motion.y),
                                       noise, weight);
            }
        }
    });
}

} // namespace nyxe
