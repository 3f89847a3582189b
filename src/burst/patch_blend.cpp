#include "burst/patch_blend.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "base/lanes.h"
#include "base/parallel.h"

namespace nyxe::burst {

namespace {

constexpr int kBlock = 2 * kPatchStep; // samples that share their four patches, in both directions
constexpr int kLanes = 8;
constexpr int kAhead = 8 * kBlock; // samples: processors alone read too little ahead of so many frames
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

    void add(const Row& row, const Row& share) {
        left += row.left * share.left;
        right += row.right * share.right;
    }
};

Row load_row(const float* values) { return {load_lanes(values), load_lanes(values + kLanes)}; }
Row load_row(const std::int16_t* samples) { return {to_lanes(samples), to_lanes(samples + kLanes)}; }
Row all(float value) { return {Lanes8{} + value, Lanes8{} + value}; }

// As nearbyint does.
void store_rounded(const Lanes8& total, float darkest, std::int16_t* to) {
    constexpr float kWholeSteps = 3 << 22; // around here floats have no fraction
    const Lanes8 rounded = limited(total, darkest, kWhite) + kWholeSteps - kWholeSteps;
    const auto whole = __builtin_convertvector(rounded, std::int32_t __attribute__((vector_size(32))));
    const auto samples = __builtin_convertvector(whole, std::int16_t __attribute__((vector_size(16))));
    std::memcpy(to, &samples, sizeof samples);
}

// What a frame has to do with a block, by the block's patches.
struct Part {
    const std::int16_t* from[4]; // where it shows the block's first row
    float weights[4];
};

class Blender {
public:
    Blender(View<std::int16_t> reference, const std::vector<Candidate>& candidates, int darkest)
        : reference_(reference), candidates_(candidates), darkest_(static_cast<float>(darkest)),
          grid_(PatchGrid::over(reference.width() / 2, reference.height() / 2)), window_(raised_cosine()) {}

    void blend_blocks(int row) const {
        const int blocks = reference_.width() / kBlock;
        const std::size_t frames = candidates_.size();
        std::vector<Part> parts(frames * static_cast<std::size_t>(blocks));
        for (int block = 0; block < blocks; ++block)
            for (std::size_t i = 0; i < frames; ++i)
                parts[static_cast<std::size_t>(block) * frames + i] = part_of(candidates_[i], row, block);
        // Memory is read in long runs.
        for (int y = 0; y < kBlock; ++y)
            for (int block = 0; block < blocks; ++block)
                blend(parts.data() + static_cast<std::size_t>(block) * frames, kBlock * block, kBlock * row, y);
    }

private:
    Part part_of(const Candidate& candidate, int row, int block) const {
        const std::array<int, 2> rows = covering(row, grid_.rows), cols = covering(block, grid_.cols);
        Part part;
        for (int i = 0; i < 4; ++i) {
            const int patch_row = rows[i / 2], patch_col = cols[i % 2];
            const std::size_t patch = grid_.index(patch_row, patch_col);
            const Offset motion = candidate.motion[patch];
            part.from[i] = candidate.samples.row(kBlock * row + 2 * motion.y) + kBlock * block + 2 * motion.x;
            part.weights[i] = candidate.weights[patch];
        }
        return part;
    }

    // Row `y` of the block that begins at (left, top).
    void blend(const Part* parts, int left, int top, int y) const {
        std::int16_t* samples = reference_.row(top + y) + left;
        const Row own = load_row(samples);
        const auto frames = static_cast<float>(candidates_.size() + 1);
        Row sums[4] = {};
        float rest[4] = {frames, frames, frames, frames}; // is left to the reference
        for (std::size_t i = 0; i < candidates_.size(); ++i) {
            const Part& part = parts[i];
            const std::ptrdiff_t down =
                y * candidates_[i].samples.pitch() / static_cast<std::ptrdiff_t>(sizeof *samples);
            Row other{};
            __builtin_prefetch(part.from[0] + down + kAhead);
            for (int patch = 0; patch < 4; ++patch) {
                // Most neighbours move alike.
                if (patch == 0 || part.from[patch] != part.from[patch - 1]) other = load_row(part.from[patch] + down);
                sums[patch].add(other, all(part.weights[patch]));
                rest[patch] -= part.weights[patch];
            }
        }
        // The first patch of a pair ends here, the second begins; at the border one patch plays both parts.
        Row total{};
        for (int patch = 0; patch < 4; ++patch) {
            sums[patch].add(own, all(rest[patch]));
            const float down = window_[y + (patch < 2 ? kBlock : 0)] / frames;
            const Row across = load_row(&window_[patch % 2 == 0 ? kBlock : 0]);
            total.add(sums[patch], {down * across.left, down * across.right});
        }
        store_rounded(total.left, darkest_, samples);
        store_rounded(total.right, darkest_, samples + kLanes);
    }

    View<std::int16_t> reference_;
    const std::vector<Candidate>& candidates_;
    float darkest_;
    PatchGrid grid_;
    Window window_;
};

} // namespace

void blend_patches(View<std::int16_t> reference, const std::vector<Candidate>& candidates, int darkest) {
    const Blender blender(reference, candidates, darkest);
    parallel_each(reference.height() / kBlock, [&](int row) { blender.blend_blocks(row); });
}

} // namespace nyxe::burst
