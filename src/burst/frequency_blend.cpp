/*
 * Averages matched patches as frequencies of a cosine transform and lays the results over each
 * other in the reference. For a patch of the grid, the reference and the candidates' patches at
 * their motions are transformed, the candidates' differences are shrunk and summed, and their mean
 * is added to the reference before it goes back to pixels. The windowed result is added to a
 * running total, one row of patches at a time, as replace_by_patches asks for it. The blender
 * borrows the noise model and the candidates, so both must outlive it, and motion and weights must
 * be filled in before.
 */
#include "burst/frequency_blend.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "burst/patch_sum.h"

namespace nyxe::burst {

namespace {

constexpr int kColours = 4; // positions of the Bayer cell

using Square = std::array<std::array<float, kPatch>, kPatch>;
using Patch = std::array<Square, kColours>;

// Row k holds the k-th cosine; the matrix is orthonormal, so that noise keeps its variance.
Square cosines() {
    // Row 0 has the factor sqrt(1 / kPatch) and the others sqrt(2 / kPatch), which gives every row
    // length 1. A flat square of value v thus becomes a single frequency, v * kPatch at [0][0].
    Square rows{};
    for (int k = 0; k < kPatch; ++k)
        for (int n = 0; n < kPatch; ++n)
            rows[k][n] = static_cast<float>(std::sqrt((k == 0 ? 1.0 : 2.0) / kPatch) *
                                            std::cos(std::numbers::pi * (2 * n + 1) * k / (2 * kPatch)));
    return rows;
}

Square transposed(const Square& a) {
    Square t{};
    for (int y = 0; y < kPatch; ++y)
        for (int x = 0; x < kPatch; ++x) t[x][y] = a[y][x];
    return t;
}

Square product(const Square& a, const Square& b) {
    Square c{};
    // The sums build up in c, so it has to start at zero. With k in the middle loop, both b and c
    // are walked along their rows.
    for (int y = 0; y < kPatch; ++y)
        for (int k = 0; k < kPatch; ++k)
            for (int x = 0; x < kPatch; ++x) c[y][x] += a[y][k] * b[k][x];
    return c;
}

struct Transform {
    // Must be declared before `backward`, which is made from it. As the matrix is orthonormal, its
    // transpose is also its inverse, and to_pixels undoes to_frequencies up to rounding.
    Square forward = cosines();
    Square backward = transposed(forward);

    Square to_frequencies(const Square& pixels) const { return product(product(forward, pixels), backward); }
    Square to_pixels(const Square& frequencies) const { return product(product(backward, frequencies), forward); }
};

// x and y in Bayer cells.
Patch read_patch(View<const std::int16_t> samples, int x, int y) {
    // Not initialised, because the loops below write every element. The whole patch at this motion
    // must lie within the samples.
    Patch patch;
    for (int row = 0; row < 2 * kPatch; ++row) {
        const std::int16_t* from = samples.row(2 * y + row) + 2 * x;
        // Splits the samples by colour: row 3, column 4 goes to colour 2 * 1 + 0 = 2, at cell
        // [1][2].
        for (int col = 0; col < 2 * kPatch; ++col)
            patch[2 * (row % 2) + col % 2][row / 2][col / 2] = static_cast<float>(from[col]);
    }
    return patch;
}

// A raised cosine over the patches of one direction; towards the border it stays at 1, since no other patch helps
// there.
std::array<float, kPatch> window(int patch, int patches) {
    std::array<float, kPatch> shares{};
    for (int i = 0; i < kPatch; ++i) {
        // Half a patch further on, the sine becomes a cosine, and the two squares add up to 1.
        // Patches half their size apart therefore need no division by the sum of their shares.
        const double s = std::sin(std::numbers::pi * (i + 0.5) / kPatch);
        // With a single patch in this direction both conditions together cover all of it, and
        // every share is 1.
        const bool alone = (patch == 0 && i < kPatchStep) || (patch == patches - 1 && i >= kPatchStep);
        shares[i] = alone ? 1.0f : static_cast<float>(s * s);
    }
    return shares;
}

class FrequencyBlender {
public:
    FrequencyBlender(View<const std::int16_t> reference, const NoiseModel& noise,
                     const std::vector<Candidate>& candidates)
        : reference_(reference), noise_(noise), candidates_(candidates),
          grid_(PatchGrid::over(reference.width() / 2, reference.height() / 2)) {}

    int rows() const { return grid_.rows; }

    // Adds to `total` and never clears it. Neighbouring rows of patches share lines there, so two
    // of them must not be added at the same time without care for those lines.
    void blend_row(int row, View<float> total) const {
        const std::array<float, kPatch> row_shares = window(row, grid_.rows);
        for (int col = 0; col < grid_.cols; ++col) {
            const Patch merged = merge(row, col);
            const std::array<float, kPatch> column_shares = window(col, grid_.cols);
            for (int y = 0; y < 2 * kPatch; ++y) {
                // The grid counts Bayer cells and `total` counts samples, hence the factor 2. Both
                // samples of a cell in one direction get the same share of the window.
                float* to = total.row(2 * kPatchStep * row + y) + 2 * kPatchStep * col;
                for (int x = 0; x < 2 * kPatch; ++x)
                    to[x] += merged[2 * (y % 2) + x % 2][y / 2][x / 2] * row_shares[y / 2] * column_shares[x / 2];
            }
        }
    }

private:
    Patch merge(int row, int col) const {
        const int x = col * kPatchStep;
        const int y = row * kPatchStep;
        Patch reference = read_patch(reference_, x, y);
        std::array<float, kColours> variance{};
        // The variance comes from the mean brightness of the pixels, so it has to be taken before
        // the transform overwrites them. It then holds for each frequency too, since the transform
        // keeps the variance of noise.
        for (int c = 0; c < kColours; ++c) {
            float sum = 0;
            for (const auto& line : reference[c])
                for (const float sample : line) sum += std::max(sample, 0.0f);
            variance[c] = sample_variance(noise_, sum / (kPatch * kPatch));
            reference[c] = transform_.to_frequencies(reference[c]);
        }
        Patch sum{};
        for (const Candidate& candidate : candidates_) {
            const Offset motion = candidate.motion[grid_.index(row, col)];
            Patch other = read_patch(candidate.samples, x + motion.x, y + motion.y);
            for (Square& colour : other) colour = transform_.to_frequencies(colour);
            add(reference, other, variance, candidate.weights[grid_.index(row, col)], sum);
        }
        // The reference counts as one more frame, whose difference from itself is 0. With full
        // shares this is the plain mean: a reference of 10 and frames of 13 and 16 give 10 + (3 +
        // 6) / 3 = 13.
        const float share = 1.0f / static_cast<float>(candidates_.size() + 1);
        for (int c = 0; c < kColours; ++c) {
            for (int v = 0; v < kPatch; ++v)
                for (int u = 0; u < kPatch; ++u) reference[c][v][u] += share * sum[c][v][u];
            reference[c] = transform_.to_pixels(reference[c]);
        }
        return reference;
    }

    // Adds what the frame would change in the reference, shrunk where noise cannot explain it.
    static void add(const Patch& reference, const Patch& other, const std::array<float, kColours>& variance,
                    float weight, Patch& sum) {
        // One share for all four colours, the smallest that any of them allows, so that a
        // frequency is not taken over in one colour and refused in another.
        Square share;
        for (auto& line : share) line.fill(1.0f);
        for (int c = 0; c < kColours; ++c) {
            const float noise = variance[c] * weight;
            for (int v = 0; v < kPatch; ++v) {
                for (int u = 0; u < kPatch; ++u) {
                    const float difference = other[c][v][u] - reference[c][v][u];
                    // With noise 4, a difference of 2 gives 4 / (4 + 4) = 0.5 and one of 6 gives 4
                    // / 40 = 0.1. A weight of 0 makes the share 0 wherever there is a difference.
                    // Where there is none, 0 / 0 is NaN, and std::min then returns its first
                    // argument, so the order of the two matters.
                    share[v][u] = std::min(share[v][u], noise / (noise + difference * difference));
                }
            }
        }
        // A second pass, because the shares are final only after the last colour has been seen.
        for (int c = 0; c < kColours; ++c)
            for (int v = 0; v < kPatch; ++v)
                for (int u = 0; u < kPatch; ++u) sum[c][v][u] += share[v][u] * (other[c][v][u] - reference[c][v][u]);
    }

    View<const std::int16_t> reference_;
    const NoiseModel& noise_;
    const std::vector<Candidate>& candidates_;
    PatchGrid grid_;
    Transform transform_;
};

} // namespace

void blend_frequencies(View<std::int16_t> reference, const NoiseModel& noise, const std::vector<Candidate>& candidates,
                       int darkest) {
    // The blender reads the same samples that are replaced below, so a line may be overwritten
    // only when no patch still has to read it.
    const FrequencyBlender blender(reference, noise, candidates);
    replace_by_patches(reference, blender.rows(), darkest,
                       [&](int row, View<float> total) { blender.blend_row(row, total); });
}

} // namespace nyxe::burst
