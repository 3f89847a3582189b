/*
 * Refines the weights of patches that aren't trusted as a whole by judging their quarters one by
 * one. First flat_cells marks how even the surroundings of each cell are, so that cells on an
 * edge, where a slight shift makes a large difference, count for little. Then weigh_quarters
 * compares each doubtful quarter with the candidate's along the patch's motion, once with all
 * cells and once with the flat ones. Both steps pick their patches by the same threshold, so the
 * candidates' weights must not change between them.
 */
#include "burst/flat_cells.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/mat.h"
#include "base/parallel.h"

namespace nyxe::burst {

namespace {

using Plane = View<const std::int16_t>;

constexpr float kTrusted = 0.9f; // patches are, as a whole

// Means over a quarter of a patch, in which each cell counts by its share. Its values lie `Step` apart; `size_of` tells
// how much a difference counts.
template <int Step, class Size>
PatchMeans measure(View<const std::uint8_t> shares, const Plane& reference, const Plane& frame, int least,
                   Size&& size_of) {
    // One sum per column, in int. The squares of luminance grow fastest: a difference of 1023, a
    // share of 255 and 8 rows make 2,134,919,160, just below the limit of 2,147,483,647.
    std::array<int, kPatchStep> all{}, squares{}, own{}, other{}, apart{};
    for (int y = 0; y < kPatchStep; ++y) {
        const std::uint8_t* share = shares.row(y);
        const std::int16_t* p = reference.row(Step * y);
        const std::int16_t* q = frame.row(Step * y);
        for (int x = 0; x < kPatchStep; ++x) {
            const int here = std::max<int>(p[Step * x], least);
            const int there = std::max<int>(q[Step * x], least);
            all[x] += share[x];
            squares[x] += share[x] * share[x];
            own[x] += share[x] * here;
            other[x] += share[x] * there;
            apart[x] += share[x] * size_of(here - there);
        }
    }
    const auto sum = [](const std::array<int, kPatchStep>& columns) {
        float total = 0;
        for (const int column : columns) total += static_cast<float>(column);
        return total;
    };
    constexpr float kQuarters = 4; // as strict as with a whole patch: faint movers fill more than a quarter
    // Keeps the divisions defined when all shares are zero; the means are then 0.
    const float total = std::max(sum(all), 1.0f);
    // The number of cells that the means are worth: 64 equal shares give 64, times 4 is 256, while
    // 16 full cells among empty ones give 64. Uneven shares lower it, so the same difference rests
    // on less evidence.
    return {sum(own) / total, sum(other) / total, sum(apart) / total,
            kQuarters * total * total / std::max(sum(squares), 1.0f)};
}

class QuarterJudge {
public:
    // Keeps views and references, not copies: the matrices, the noise model and the usual
    // differences must outlive the judge.
    QuarterJudge(const cv::Mat& luminance, Plane reference, const cv::Mat& flat, const NoiseModel& noise,
                 const UsualDifferences& usual)
        : luminance_(view_of<const std::int16_t>(luminance)), reference_(reference),
          flat_(view_of<const std::uint8_t>(flat)), noise_(noise), usual_(usual),
          corner_(luminance.cols, luminance.rows) {
        everything_.fill(kFlat);
    }

    // x and y are those of the quarter's first cell.
    QuarterWeight operator()(int x, int y, const Candidate& candidate, Offset motion) const {
        // The flat cells can only raise the trust, never lower it, since the larger of the two
        // results is taken. Where the quarter isn't divided, both weights are the same.
        const View<const std::uint8_t> flat = flat_.part(x, y, kPatchStep, kPatchStep);
        const float all = trust_in({everything_.data(), kPatchStep, kPatchStep}, x, y, candidate, motion);
        return {all, divided(flat) ? std::max(trust_in(flat, x, y, candidate, motion), all) : all};
    }

private:
    // Whether there is an edge, and cells beside it to judge by.
    static bool divided(View<const std::uint8_t> flat) {
        // Counted in full cells: partly flat ones add up, so 24 at half weight are just enough. If
        // a quarter has 64 cells, one that is flat throughout exceeds the upper bound, and the
        // second measurement, which would repeat the first, is left out.
        constexpr int kEnough = 12 * kFlat, kMost = 63 * kFlat;
        int sum = 0;
        for (int row = 0; row < kPatchStep; ++row)
            for (int col = 0; col < kPatchStep; ++col) sum += flat.row(row)[col];
        return sum >= kEnough && sum <= kMost;
    }

    // The lowest of five judgements, luminance and the four colours, so that a mover which differs
    // in a single colour is still found. The shares are per cell and serve both, as a colour has
    // one sample in each cell.
    float trust_in(View<const std::uint8_t> shares, int x, int y, const Candidate& candidate, Offset motion) const {
        const Plane other = view_of<const std::int16_t>(candidate.luminance);
        const PatchMeans means = measure<1>(shares, luminance_.part(x, y, kPatchStep, kPatchStep),
                                            other.part(x + motion.x, y + motion.y, kPatchStep, kPatchStep), 0,
                                            [](int difference) { return difference * difference; });
        // The noise is taken at the reference's mean, at least 1, and at the quarter's first cell,
        // for the whole quarter.
        const float variance = noise_.variance(std::max(means.own, 1.0f)) * corner_.at(x, y);
        float weight = trust(luminance_difference(means, variance), usual_.luminance);
        for (int k = 0; k < 4; ++k) {
            const PatchMeans colour = measure<2>(shares, colour_of(reference_, x, y, k),
                                                 colour_of(candidate.samples, x + motion.x, y + motion.y, k), 1,
                                                 [](int difference) { return std::abs(difference); });
            weight = std::min(weight, trust(colour_difference(colour, noise_), usual_.colours[k]));
        }
        return weight;
    }

    // From the quarter's first sample at that position of the Bayer cell on.
    static Plane colour_of(const Plane& samples, int x, int y, int position) {
        // From the first to the last sample of one colour, and no further: with 8 cells the last
        // lies 14 samples on, so 15 are enough. A reach of 16 from an odd position would pass the
        // frame's edge in the last quarter.
        constexpr int kReach = 2 * kPatchStep - 1;
        return samples.part(2 * x + position % 2, 2 * y + position / 2, kReach, kReach);
    }

    Plane luminance_;
    Plane reference_;
    View<const std::uint8_t> flat_;
    const NoiseModel& noise_;
    const UsualDifferences& usual_;
    CornerNoise corner_;
    std::array<std::uint8_t, kPatchStep * kPatchStep> everything_;
};

// A quarter has few cells and looks up to twice as bad by chance, which its patch can tell.
float by_chance(float quarter, float patch) { return std::clamp(patch, quarter, 2 * quarter); }

// Whether a patch that has this quarter is not trusted as a whole.
bool doubtful(const std::vector<Candidate>& candidates, const PatchGrid& grid, int row, int col) {
    // Patches start at each quarter and are two wide, so up to four cover this one: quarter (3, 5)
    // lies in patches (2, 4), (2, 5), (3, 4) and (3, 5), but quarter (0, 0) just in patch (0, 0).
    // One candidate with a low weight is enough.
    for (int i = std::max(row - 1, 0); i <= std::min(row, grid.rows - 1); ++i)
        for (int j = std::max(col - 1, 0); j <= std::min(col, grid.cols - 1); ++j)
            for (const Candidate& candidate : candidates)
                if (candidate.weights[grid.index(i, j)] < kTrusted) return true;
    return false;
}

// For the quarter that begins at (x, y).
template <class Scale>
void find_flat(const Plane& luminance, int x, int y, const Scale& scale, const CornerNoise& corner,
               View<std::uint8_t> flat) {
    // In units of the usual difference of two frames: how far neighbours lie apart by noise alone, and how much more
    // makes the cell count half.
    constexpr float kNoise = 3, kEdge = 5;
    constexpr int kWithNeighbours = kPatchStep + 2;
    std::array<std::array<std::int16_t, kPatchStep>, kWithNeighbours> low, high; // of three in a row
    // Lowest and highest of the 3 x 3 cells around each cell, in two passes: along the rows here,
    // then over three rows below. That takes one more row above and below the quarter; at the
    // picture's border the outermost cells are repeated.
    for (int i = 0; i < kWithNeighbours; ++i) {
        const std::int16_t* from = luminance.row(std::clamp(y + i - 1, 0, luminance.height() - 1));
        std::array<std::int16_t, kWithNeighbours> cells;
        for (int k = 0; k < kWithNeighbours; ++k) cells[k] = from[std::clamp(x + k - 1, 0, luminance.width() - 1)];
        for (int k = 0; k < kPatchStep; ++k) {
            low[i][k] = std::min({cells[k], cells[k + 1], cells[k + 2]});
            high[i][k] = std::max({cells[k], cells[k + 1], cells[k + 2]});
        }
    }
    for (int i = 0; i < kPatchStep; ++i) {
        const float less = 1 / std::sqrt(corner.at(x, y + i)); // about the same for all of them
        for (int k = 0; k < kPatchStep; ++k) {
            const int least = std::min({low[i][k], low[i + 1][k], low[i + 2][k]});
            const int most = std::max({high[i][k], high[i + 1][k], high[i + 2][k]});
            // The darkest cell picks the scale, so luminance has to stay within 0 to 1023, the
            // levels of that table.
            const float range = static_cast<float>(most - least) * scale[least] * less;
            // A range of up to 3 leaves the cell its full share. At 8 the edge is 1 and the share
            // half; at 13 it is 2 and the share 1/17.
            const float edge = std::max(range - kNoise, 0.0f) * (1 / kEdge);
            flat.at(k, i) = static_cast<std::uint8_t>(kFlat / (1 + edge * edge * edge * edge) + 0.5f);
        }
    }
}

} // namespace

// The result has one share for each cell of the luminance, from 0 to kFlat. Quarters that lie in
// trusted patches alone aren't examined and keep kFlat.
cv::Mat flat_cells(const cv::Mat& luminance, const NoiseModel& noise, const UsualSize& usual,
                   const std::vector<Candidate>& candidates) {
    constexpr int kLevels = 1024;
    std::array<float, kLevels> scale; // from a difference to units of the usual one
    for (int level = 0; level < kLevels; ++level) {
        // Level 0 gets the scale of level 1.
        const float mean = std::max(static_cast<float>(level), 1.0f);
        scale[level] = 1 / std::sqrt(usual.at(mean) * noise.variance(mean));
    }
    const PatchGrid grid = PatchGrid::over(luminance.cols, luminance.rows);
    const CornerNoise corner(luminance.cols, luminance.rows);
    const Plane cells = view_of<const std::int16_t>(luminance);
    cv::Mat flat(luminance.size(), CV_8UC1, cv::Scalar(kFlat));
    // Each turn writes its own rows of the result and reads its neighbours from the luminance
    // alone, so the rows can be done in any order.
    parallel_each(luminance.rows / kPatchStep, [&](int row) {
        for (int col = 0; col < luminance.cols / kPatchStep; ++col)
            if (doubtful(candidates, grid, row, col)) {
                const int x = col * kPatchStep, y = row * kPatchStep;
                find_flat(cells, x, y, scale, corner, view_of<std::uint8_t>(flat).part(x, y, kPatchStep, kPatchStep));
            }
    });
    return flat;
}

void weigh_quarters(const cv::Mat& luminance, View<const std::int16_t> reference, const cv::Mat& flat,
                    const NoiseModel& noise, const UsualDifferences& usual, std::vector<Candidate>& candidates) {
    const PatchGrid grid = PatchGrid::over(luminance.cols, luminance.rows);
    const QuarterJudge judge(luminance, reference, flat, noise, usual);
    // Sized before the loops run side by side, which then write to separate patches and must not
    // move the storage.
    for (Candidate& candidate : candidates) candidate.quarters.resize(candidate.weights.size());
    parallel_ranges(grid.rows, kBand, [&](int begin, int end) {
        for (Candidate& candidate : candidates) {
            Quarters<QuarterWeight> quarters(grid);
            for (int row = begin; row < end; ++row)
                for (int col = 0; col < grid.cols; ++col) {
                    const std::size_t patch = grid.index(row, col);
                    const float weight = candidate.weights[patch];
                    // A trusted patch passes its weight on to all its quarters, for both kinds of
                    // cells; for the others these values are replaced below.
                    candidate.quarters[patch].fill({weight, weight});
                    if (weight >= kTrusted) continue;
                    const Offset motion = candidate.motion[patch];
                    auto quarter = candidate.quarters[patch].begin();
                    // What the judge finds depends on the place, the candidate and the motion, not
                    // on the patch. The patch's own weight therefore comes in afterwards, when a
                    // result is stored. Results are stored in the order in which they are handed
                    // over.
                    quarters.visit(
                        row, col, motion, [&](int x, int y) { return judge(x, y, candidate, motion); },
                        [&](const QuarterWeight& found) {
                            *quarter++ = {by_chance(found.all, weight), by_chance(found.flat, weight)};
                        });
                }
        }
    });
}

} // namespace nyxe::burst
