#include "burst/patch_blend.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "base/lanes.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "burst/flat_cells.h"

namespace nyxe::burst {

namespace {

constexpr int kBlock = 2 * kPatchStep; // samples that share their four patches, in both directions
constexpr int kLanes = 8;
constexpr float kWhite = 16383.0f;

// The share of a patch at each sample of a row or column.
using Window = std::array<float, 2 * kPatch>;

Window raised_cosine() {
    Window window{};
    for (int i = 0; i < kPatch; ++i) {
        const double s = std::sin(std::numbers::pi * (i + 0.5) / kPatch);
        window[2 * i] = window[2 * i + 1] = static_cast<float>(s * s);
    }
    return window;
}

// The two patches that cover the cells from 8 `block` on, in one direction. At the border both are the same patch.
std::array<int, 2> covering(int block, int patches) { return {std::max(block, 1) - 1, std::min(block, patches - 1)}; }

// One row of a block.
struct Row {
    Lanes8 left, right;
};

Row load_row(const std::int16_t* samples) { return {to_lanes(samples), to_lanes(samples + kLanes)}; }

class Blender {
public:
    Blender(View<std::int16_t> reference, const cv::Mat& flat, const std::vector<Candidate>& candidates)
        : reference_(reference), flat_(view_of<const std::uint8_t>(flat)), candidates_(candidates),
          grid_(PatchGrid::over(reference.width() / 2, reference.height() / 2)), window_(raised_cosine()) {}

    void blend_row(int y) const {
        const std::array<int, 2> rows = covering(y / kBlock, grid_.rows);
        const auto frames = static_cast<float>(candidates_.size() + 1);
        const float shares[2] = {window_[y % kBlock + kBlock] / frames, window_[y % kBlock] / frames};
        for (int block = 0; block < reference_.width() / kBlock; ++block) {
            const std::array<int, 2> cols = covering(block, grid_.cols);
            std::int16_t* samples = reference_.row(y) + kBlock * block;
            const Row own = load_row(samples);
            Row total{};
            // The first patch of a pair ends here, the second begins; at the border one patch plays both parts.
            for (int i = 0; i < 2; ++i) {
                for (int j = 0; j < 2; ++j) {
                    const int quarter = 2 * (y / kBlock - rows[i]) + block - cols[j];
                    const Row sum =
                        blend(own, kBlock * block, y, grid_.index(rows[i], cols[j]), static_cast<std::size_t>(quarter));
                    const float* across = &window_[j == 0 ? kBlock : 0];
                    total.left += sum.left * (shares[i] * load_lanes(across));
                    total.right += sum.right * (shares[i] * load_lanes(across + kLanes));
                }
            }
            store(total.left, samples);
            store(total.right, samples + kLanes);
        }
    }

private:
    // What one patch makes of the samples from (x, y) on.
    Row blend(const Row& own, int x, int y, std::size_t patch, std::size_t quarter) const {
        Row sum{};
        float rest = static_cast<float>(candidates_.size() + 1);
        for (const Candidate& candidate : candidates_) {
            const auto [weight, flat_weight] = candidate.quarters[patch][quarter];
            const Offset motion = candidate.motion[patch];
            const Row samples = load_row(candidate.samples.row(y + 2 * motion.y) + x + 2 * motion.x);
            sum.left += samples.left * weight;
            sum.right += samples.right * weight;
            if (flat_weight > weight) add_flat(samples, own, flat_.row(y / 2) + x / 2, weight, flat_weight, sum);
            rest -= weight;
        }
        return {sum.left + rest * own.left, sum.right + rest * own.right};
    }

    // Adds more of the frame, and less of the reference, where it is flat.
    static void add_flat(const Row& samples, const Row& own, const std::uint8_t* flat, float weight, float flat_weight,
                         Row& sum) {
        std::array<float, kBlock> more; // a cell has two samples in a row
        for (std::size_t x = 0; x < kBlock; ++x)
            more[x] = std::max(static_cast<float>(flat[x / 2]) * (flat_weight / kFlat) - weight, 0.0f);
        sum.left += (samples.left - own.left) * load_lanes(more.data());
        sum.right += (samples.right - own.right) * load_lanes(more.data() + kLanes);
    }

    static void store(Lanes8 total, std::int16_t* to) {
        for (int x = 0; x < kLanes; ++x)
            to[x] = static_cast<std::int16_t>(std::nearbyint(std::clamp(total[x], 0.0f, kWhite)));
    }

    View<std::int16_t> reference_;
    View<const std::uint8_t> flat_;
    const std::vector<Candidate>& candidates_;
    PatchGrid grid_;
    Window window_;
};

} // namespace

void blend_patches(View<std::int16_t> reference, const cv::Mat& flat, const std::vector<Candidate>& candidates) {
    const Blender blender(reference, flat, candidates);
    parallel_rows(reference.height(), reference.width(), [&](int y) { blender.blend_row(y); });
}

} // namespace nyxe::burst
