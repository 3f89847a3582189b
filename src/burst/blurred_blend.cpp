/*
 * Merges the frames patch by patch when the burst turns out to be blurred. BlurredBlender learns
 * the noise from the reference, then the blur from patches that stood still, and blend_blurred
 * goes on only if too little fine structure was kept. Each row of patches is then loaded along the
 * candidates' motion, merged with those findings and added to running totals that replace the
 * reference. Patch positions count Bayer cells, two samples each way. In a patch stack frame 0 is
 * the reference and frame i + 1 is candidate i.
 */
#include "burst/blurred_blend.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "burst/global_motion.h"
#include "burst/patch_sum.h"
#include "raw/blurred_burst.h"
#include "raw/patch_noise.h"

namespace nyxe::burst {

using namespace raw;

namespace {

static_assert(kWaves == kPatch && kWaves / 2 == kPatchStep);

// What frames keep of the fine structure in a steady hand, though chance and leaves in the wind cost a little.
constexpr float kSharp = 0.87f;

constexpr float kCareful = 3; // how much worse lost detail is than noise, which nothing calms later

class BlurredBlender {
public:
    // The order matters: the variances that the second pass asks for come from the noise that the
    // first has learned and settled. The candidates are kept by reference, so they must outlive
    // the blender.
    BlurredBlender(View<const std::int16_t> reference, const std::vector<Candidate>& candidates)
        : reference_(reference), candidates_(candidates),
          grid_(PatchGrid::over(reference.width() / 2, reference.height() / 2)),
          noise_(reference.width() / 2, reference.height() / 2) {
        constexpr double kEnough = 1024; // patches
        // Looks at every step-th patch both ways: 16384 patches give a step of 4 and so about 1024
        // samples, while fewer than 4096 give a step of 1 and all are used.
        const int step = std::max(static_cast<int>(std::sqrt(grid_.count() / kEnough)), 1);
        std::vector<PatchNoise> noise(kGroups, noise_);
        parallel_each(kGroups, [&](int group) {
            PatchStack alone(1);
            // Group 2 with a step of 4 takes rows 8, 40, 72 and so on. The split is fixed and each
            // group fills an object of its own, so no locks are needed and the parts are joined in
            // the same order each time.
            for (int row = group * step; row < grid_.rows; row += kGroups * step)
                for (int col = 0; col < grid_.cols; col += step) {
                    load_frame(reference_, col * kPatchStep, row * kPatchStep, 0, alone);
                    noise[static_cast<std::size_t>(group)].learn(col * kPatchStep, row * kPatchStep, alone);
                }
        });
        for (const PatchNoise& part : noise) noise_.learn(part);
        noise_.settle();
        std::vector<BlurMeter> meters(kGroups, BlurMeter(candidates.size() + 1));
        parallel_each(kGroups, [&](int group) {
            PatchStack patch(candidates.size() + 1);
            for (int row = group * step; row < grid_.rows; row += kGroups * step)
                for (int col = 0; col < grid_.cols; col += step) {
                    load(row, col, patch);
                    const ColourValues variances = noise_.at(col * kPatchStep, row * kPatchStep, patch);
                    if (stood_still(patch, variances)) meters[static_cast<std::size_t>(group)].add(patch, variances);
                }
        });
        for (std::size_t i = 1; i < meters.size(); ++i) meters[0].add(meters[i]);
        blur_ = BurstBlur(meters[0], kCareful);
    }

    bool blurred() const { return blur_.kept < kSharp; }
    int rows() const { return grid_.rows; }

    // Adds to the totals without clearing them, because neighbouring patches overlap by half: a
    // patch covers 2 * kPatch rows of samples, but the next row of patches starts 2 * kPatchStep
    // further down.
    void blend_row(int row, View<float> total) const {
        PatchStack patch(candidates_.size() + 1);
        constexpr float kStrict = 0.5f; // what blur does to a patch is known about
        const PatchDoubts doubts{kStrict, 0, std::vector<float>(patch.size())};
        std::array<Waves, 4> merged;
        for (int col = 0; col < grid_.cols; ++col) {
            load(row, col, patch);
            merge_patch(patch, blur_, noise_.at(col * kPatchStep, row * kPatchStep, patch), doubts, merged);
            std::array<float, kPatch> across;
            for (int x = 0; x < kPatch; ++x) across[x] = alone(col, grid_.cols, x);
            for (int y = 0; y < 2 * kPatch; ++y) {
                float* to = total.row(2 * kPatchStep * row + y) + 2 * kPatchStep * col;
                // Puts the four colours back into the Bayer pattern: even sample rows take colours
                // 0 and 1, odd ones 2 and 3, and two sample rows share one row of cells.
                const auto& even = merged[y % 2 * 2].values[y / 2];
                const auto& odd = merged[y % 2 * 2 + 1].values[y / 2];
                const float down = 1 / alone(row, grid_.rows, y / 2);
                for (int x = 0; x < kPatch; ++x) {
                    to[2 * x] += even[x] * down / across[x];
                    to[2 * x + 1] += odd[x] * down / across[x];
                }
            }
        }
    }

private:
    static constexpr int kGroups = 8;

    // At the picture's border no other patch helps.
    static float alone(int patch, int patches, int cell) {
        // In the outer half of a border patch the divisor is the patch's own share, which brings
        // its cells to full weight without a neighbour. With a single patch both halves count as
        // border.
        const bool border = (patch == 0 && cell < kPatchStep) || (patch == patches - 1 && cell >= kPatchStep);
        return border ? patch_shares()[cell] : 1.0f;
    }

    // Colours are numbered by position in the Bayer cell: colour 3 of cell (5, 2) is the sample in
    // column 11 of row 5.
    static void load_frame(View<const std::int16_t> samples, int x, int y, std::size_t frame, PatchStack& patch) {
        for (int colour = 0; colour < 4; ++colour)
            patch.load(frame, static_cast<std::size_t>(colour), [&](int col, int row) {
                return samples.row(2 * (y + row) + colour / 2)[2 * (x + col) + colour % 2];
            });
    }

    void load(int row, int col, PatchStack& patch) const {
        const int x = col * kPatchStep;
        const int y = row * kPatchStep;
        load_frame(reference_, x, y, 0, patch);
        for (std::size_t i = 0; i < candidates_.size(); ++i) {
            // The motion must keep the moved patch inside the candidate's frame, since the samples
            // are read without clamping.
            const Offset motion = candidates_[i].motion[grid_.index(row, col)];
            load_frame(candidates_[i].samples, x + motion.x, y + motion.y, i + 1, patch);
            if (candidates_[i].camera) follow(exact_motion(*candidates_[i].camera, x, y), motion, i + 1, patch);
        }
    }

    // Patches are laid on each other to whole cells. Where that's the camera's doing, the rest is known.
    static void follow(const cv::Point2d& camera, Offset motion, std::size_t frame, PatchStack& patch) {
        // If the camera moved by 3.4 cells and the patch was laid at 3, the remaining 0.4 is
        // passed on. A patch laid at 7 followed something else, so a remainder of a cell or more
        // is ignored.
        const double left = camera.x - motion.x, up = camera.y - motion.y;
        if (std::max(std::abs(left), std::abs(up)) < 1)
            patch.shift(frame, static_cast<float>(left), static_cast<float>(up));
    }

    View<const std::int16_t> reference_;
    const std::vector<Candidate>& candidates_;
    PatchGrid grid_;
    PatchNoise noise_;
    BurstBlur blur_;
};

} // namespace

bool blend_blurred(View<std::int16_t> reference, const std::vector<Candidate>& candidates) {
    if (candidates.empty()) return false;
    const BlurredBlender blender(reference, candidates);
    if (!blender.blurred()) return false;
    // The blender still reads the reference here, so a row of it may be overwritten only after the
    // patches that cover it have been loaded.
    replace_by_patches(reference, blender.rows(), [&](int row, View<float> total) { blender.blend_row(row, total); });
    return true;
}

} // namespace nyxe::burst
