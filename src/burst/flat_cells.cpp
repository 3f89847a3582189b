#include "burst/flat_cells.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "base/parallel.h"

namespace nyxe::burst {

namespace {

using Plane = View<const std::int16_t>;

// Means over a patch, in which each cell counts as far as it is flat. Its values lie `Step` apart; `size_of` tells how
// much a difference counts.
template <int Step, class Size>
PatchMeans measure(View<const std::uint8_t> flat, const Plane& reference, const Plane& frame, int least,
                   Size&& size_of) {
    std::array<int, kPatch> shares{}, squares{}, own{}, other{}, apart{};
    for (int y = 0; y < kPatch; ++y) {
        const std::uint8_t* share = flat.row(y);
        const std::int16_t* p = reference.row(Step * y);
        const std::int16_t* q = frame.row(Step * y);
        for (int x = 0; x < kPatch; ++x) {
            const int here = std::max<int>(p[Step * x], least);
            const int there = std::max<int>(q[Step * x], least);
            shares[x] += share[x];
            squares[x] += share[x] * share[x];
            own[x] += share[x] * here;
            other[x] += share[x] * there;
            apart[x] += share[x] * size_of(here - there);
        }
    }
    const auto sum = [](const std::array<int, kPatch>& columns) {
        float total = 0;
        for (const int column : columns) total += static_cast<float>(column);
        return total;
    };
    const float all = std::max(sum(shares), 1.0f);
    return {sum(own) / all, sum(other) / all, sum(apart) / all, all * all / std::max(sum(squares), 1.0f)};
}

class FlatWeights {
public:
    FlatWeights(const cv::Mat& luminance, Plane reference, const cv::Mat& flat, const NoiseModel& noise,
                const UsualDifferences& usual)
        : luminance_(view_of<const std::int16_t>(luminance)), reference_(reference),
          flat_(view_of<const std::uint8_t>(flat)), noise_(noise), usual_(usual),
          corner_(luminance.cols, luminance.rows) {}

    // Whether a patch has an edge, and cells beside it to judge by. x and y are those of its first cell.
    bool divided(int x, int y) const {
        constexpr int kEnough = 24 * kFlat, kMost = 250 * kFlat;
        int sum = 0;
        for (int row = 0; row < kPatch; ++row)
            for (int col = 0; col < kPatch; ++col) sum += flat_.row(y + row)[x + col];
        return sum >= kEnough && sum <= kMost;
    }

    float operator()(int x, int y, const Candidate& candidate, Offset motion) const {
        const View<const std::uint8_t> flat = flat_.part(x, y, kPatch, kPatch);
        const Plane other = view_of<const std::int16_t>(candidate.luminance);
        const PatchMeans means = measure<1>(flat, luminance_.part(x, y, kPatch, kPatch),
                                            other.part(x + motion.x, y + motion.y, kPatch, kPatch), 0,
                                            [](int difference) { return difference * difference; });
        const float variance = noise_.variance(std::max(means.own, 1.0f)) * corner_.at(x, y);
        float weight = trust(luminance_difference(means, variance), usual_.luminance);
        for (int k = 0; k < 4; ++k) {
            const PatchMeans colour = measure<2>(flat, colour_of(reference_, x, y, k),
                                                 colour_of(candidate.samples, x + motion.x, y + motion.y, k), 1,
                                                 [](int difference) { return std::abs(difference); });
            weight = std::min(weight, trust(colour_difference(colour, noise_), usual_.colours[k]));
        }
        return weight;
    }

private:
    // From the patch's first sample at that position of the Bayer cell on.
    static Plane colour_of(const Plane& samples, int x, int y, int position) {
        constexpr int kReach = 2 * kPatch - 1;
        return samples.part(2 * x + position % 2, 2 * y + position / 2, kReach, kReach);
    }

    Plane luminance_;
    Plane reference_;
    View<const std::uint8_t> flat_;
    const NoiseModel& noise_;
    const UsualDifferences& usual_;
    CornerNoise corner_;
};

} // namespace

cv::Mat flat_cells(const cv::Mat& luminance, const NoiseModel& noise, const UsualSize& usual) {
    // In units of the usual difference of two frames: how far neighbours lie apart by noise alone, and how much more
    // makes the cell count half.
    constexpr float kNoise = 3, kEdge = 5;
    constexpr int kLevels = 1024;
    std::array<float, kLevels> scale;
    for (int level = 0; level < kLevels; ++level) {
        const float mean = std::max(static_cast<float>(level), 1.0f);
        scale[level] = 1 / std::sqrt(usual.at(mean) * noise.variance(mean));
    }
    cv::Mat least, most, flat(luminance.size(), CV_8UC1);
    cv::erode(luminance, least, cv::Mat::ones(3, 3, CV_8U));
    cv::dilate(luminance, most, cv::Mat::ones(3, 3, CV_8U));
    const CornerNoise corner(luminance.cols, luminance.rows);
    parallel_rows(flat.rows, flat.cols, [&](int y) {
        const auto* low = least.ptr<std::int16_t>(y);
        const auto* high = most.ptr<std::int16_t>(y);
        auto* to = flat.ptr<std::uint8_t>(y);
        for (int begin = 0; begin < flat.cols; begin += kPatchStep) {
            const float less = 1 / std::sqrt(corner.at(begin, y)); // the same for a few cells
            for (int x = begin; x < std::min(begin + kPatchStep, flat.cols); ++x) {
                const float range = static_cast<float>(high[x] - low[x]) * scale[low[x]] * less;
                const float edge = std::max(range - kNoise, 0.0f) * (1 / kEdge);
                to[x] = static_cast<std::uint8_t>(kFlat / (1 + edge * edge * edge * edge) + 0.5f);
            }
        }
    });
    return flat;
}

void weigh_flat_cells(const cv::Mat& luminance, View<const std::int16_t> reference, const cv::Mat& flat,
                      const NoiseModel& noise, const UsualDifferences& usual, std::vector<Candidate>& candidates) {
    constexpr float kTrusted = 0.9f;
    const PatchGrid grid = PatchGrid::over(luminance.cols, luminance.rows);
    const FlatWeights weight_of(luminance, reference, flat, noise, usual);
    for (Candidate& candidate : candidates) candidate.flat_weights = candidate.weights;
    parallel_each(grid.rows, [&](int row) {
        for (int col = 0; col < grid.cols; ++col) {
            const int x = col * kPatchStep;
            const int y = row * kPatchStep;
            if (!weight_of.divided(x, y)) continue;
            const std::size_t patch = grid.index(row, col);
            for (Candidate& candidate : candidates)
                if (candidate.weights[patch] < kTrusted)
                    candidate.flat_weights[patch] = weight_of(x, y, candidate, candidate.motion[patch]);
        }
    });
}

} // namespace nyxe::burst
