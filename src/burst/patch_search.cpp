/*
 * Turns one motion per tile into one motion per overlapping patch by comparing two luminance
 * images. Each patch starts from its tile's motion, measures it, tries motions from its neighbours
 * and then the pixels around it, and keeps what costs least. One entry point then gives up a
 * little of that fit for motion that agrees with the camera or the surroundings; the other stops
 * at the best fit. Motions and costs share the grid's index.
 */
#include "burst/patch_search.h"

#include <algorithm>
#include <array>
#include <limits>

#include "base/mat.h"
#include "base/parallel.h"
#include "burst/global_motion.h"
#include "burst/neighbour_sweep.h"
#include "burst/patch_cost.h"

namespace nyxe::burst {

namespace {

class PatchMatcher {
public:
    // `motion` is rewritten in place and must already hold an entry for every patch. Costs begin
    // at the maximum, so the first motion that lies within the frame is taken whatever it costs.
    PatchMatcher(const cv::Mat& reference, const cv::Mat& frame, MotionField& motion)
        : reference_(view_of<const std::int16_t>(reference)), frame_(view_of<const std::int16_t>(frame)),
          grid_(PatchGrid::over(reference.cols, reference.rows)), motion_(motion),
          costs_(static_cast<std::size_t>(grid_.count()), std::numeric_limits<std::int64_t>::max()) {}

    void match(bool rows_join) {
        // Has to come first: without a cost for its own start, a patch would take the first
        // neighbour's motion however badly it fits.
        refine(0);
        sweep(-1, rows_join);
        sweep(1, rows_join);
        refine(1);
    }

    // Noise decides between positions that fit about equally well. Where it does, the camera's own movement is the best
    // guess, or else the motion around the patch.
    void settle(const std::optional<Homography>& camera) {
        // The medians read this copy, because the rows change motion_ in parallel and the result
        // would otherwise depend on their timing.
        const MotionField found = motion_;
        parallel_each(grid_.rows, [&](int row) {
            for (int col = 0; col < grid_.cols; ++col) {
                if (camera && fits(row, col, patch_motion(*camera, col * kPatchStep, row * kPatchStep), kNoise))
                    continue;
                fits(row, col, median_around(found, row, col), kAboutEqual);
            }
        });
    }

private:
    static constexpr int kAboutEqual = 120; // percent
    static constexpr int kNoise = 140;      // how much better the best of many positions looks in noise
    static constexpr int kReach = 2;

    // Looks around every patch's motion; a radius of 0 only measures it.
    void refine(int radius) {
        parallel_each(grid_.rows, [&](int row) {
            for (int col = 0; col < grid_.cols; ++col) {
                // A copy, since try_motion may replace the entry while the positions around it are
                // still being tried.
                const Offset centre = motion_[grid_.index(row, col)];
                for (int y = centre.y - radius; y <= centre.y + radius; ++y)
                    for (int x = centre.x - radius; x <= centre.x + radius; ++x) try_motion(row, col, {x, y});
            }
        });
    }

    void sweep(int step, bool rows_join) {
        sweep_neighbours(grid_.rows, grid_.cols, step, motion_, rows_join,
                         [&](int row, int col, Offset candidate) { try_motion(row, col, candidate); });
    }

    // Takes the motion if it costs no more than `percent` of the best one.
    bool fits(int row, int col, Offset motion, int percent) {
        Offset& current = motion_[grid_.index(row, col)];
        // Relies on a measured cost, as the initial maximum would overflow here. With a best of
        // 1000 and 120 percent, a cost of 1200 is taken and 1201 refused. The stored cost is left
        // alone, so that a second round is held to the same best and the allowances do not add up.
        const std::int64_t most = costs_[grid_.index(row, col)] * percent / 100;
        if (motion != current && patch_cost(row, col, motion, most + 1) > most) return false;
        current = motion;
        return true;
    }

    // The medians of x and y are taken separately, so the pair may be a motion that no patch has;
    // fits measures it before it is taken. The window is 5 x 5 patches, cut to 3 x 3 in a corner.
    Offset median_around(const MotionField& motion, int row, int col) const {
        std::array<int, (2 * kReach + 1) * (2 * kReach + 1)> xs;
        std::array<int, xs.size()> ys;
        std::size_t count = 0;
        for (int r = std::max(row - kReach, 0); r <= std::min(row + kReach, grid_.rows - 1); ++r) {
            for (int c = std::max(col - kReach, 0); c <= std::min(col + kReach, grid_.cols - 1); ++c) {
                xs[count] = motion[grid_.index(r, c)].x;
                ys[count++] = motion[grid_.index(r, c)].y;
            }
        }
        // For an even count this is the upper of the two middle values: the seventh of 12.
        const auto middle = static_cast<std::ptrdiff_t>(count / 2);
        std::nth_element(xs.begin(), xs.begin() + middle, xs.begin() + static_cast<std::ptrdiff_t>(count));
        std::nth_element(ys.begin(), ys.begin() + middle, ys.begin() + static_cast<std::ptrdiff_t>(count));
        return {xs[static_cast<std::size_t>(middle)], ys[static_cast<std::size_t>(middle)]};
    }

    // Or at least `enough`. Beyond the frame's edge no motion fits.
    std::int64_t patch_cost(int row, int col, Offset motion, std::int64_t enough) const {
        const int x = col * kPatchStep, y = row * kPatchStep, to_x = x + motion.x, to_y = y + motion.y;
        // In a frame 640 wide a patch may begin at 624 at most. Returning `enough` makes both
        // try_motion and fits refuse the motion.
        if (to_x < 0 || to_y < 0 || to_x > frame_.width() - kPatch || to_y > frame_.height() - kPatch) return enough;
        return squared_difference<kPatch>(reference_, x, y, frame_, to_x, to_y, enough);
    }

    void try_motion(int row, int col, Offset candidate) {
        std::int64_t& best = costs_[grid_.index(row, col)];
        // The cost to beat is also where measuring stops, so a sum cut short is never stored. On a
        // tie the earlier motion stays.
        const std::int64_t found = patch_cost(row, col, candidate, best);
        if (found >= best) return;
        best = found;
        motion_[grid_.index(row, col)] = candidate;
    }

    Luminance reference_;
    Luminance frame_;
    PatchGrid grid_;
    MotionField& motion_;
    // The lowest cost found for each patch, which after settle may belong to another motion than
    // the one kept.
    std::vector<std::int64_t> costs_;
};

// Keeps the patch inside the frame.
Offset inside(Offset motion, int row, int col, const cv::Mat& frame) {
    // In a frame 640 wide, the patch at 624 with a motion of 10 gets 0. The frame must be at least
    // a patch wide and high, or the limits of clamp would cross.
    const int x0 = col * kPatchStep;
    const int y0 = row * kPatchStep;
    return {std::clamp(x0 + motion.x, 0, frame.cols - kPatch) - x0,
            std::clamp(y0 + motion.y, 0, frame.rows - kPatch) - y0};
}

} // namespace

MotionField search_patches(const MotionField& tile_motion, int tile, cv::Size tiles, const cv::Mat& reference,
                           const cv::Mat& frame, const std::optional<Homography>& camera) {
    const PatchGrid grid = PatchGrid::over(reference.cols, reference.rows);
    const int patches_per_tile = tile / kPatchStep;
    MotionField motion(static_cast<std::size_t>(grid.count()));
    for (int row = 0; row < grid.rows; ++row) {
        for (int col = 0; col < grid.cols; ++col) {
            // Patches beyond the last tile take its motion: with tiles of 64 there are 8 patches
            // to a tile, and column 17 of two tiles falls back to tile 1.
            const int tile_row = std::min(row / patches_per_tile, tiles.height - 1);
            const int tile_col = std::min(col / patches_per_tile, tiles.width - 1);
            motion[grid.index(row, col)] =
                inside(tile_motion[static_cast<std::size_t>(tile_row) * tiles.width + tile_col], row, col, frame);
        }
    }
    PatchMatcher matcher(reference, frame, motion);
    matcher.match(false);
    // The second round takes its medians from the field that the first has already smoothed.
    for (int i = 0; i < 2; ++i) matcher.settle(camera);
    return motion;
}

MotionField search_patches_plainly(const MotionField& tile_motion, int tile, cv::Size tiles, const cv::Mat& reference,
                                   const cv::Mat& frame) {
    const PatchGrid grid = PatchGrid::over(reference.cols, reference.rows);
    const int patches_per_tile = tile / kPatchStep;
    MotionField motion(static_cast<std::size_t>(grid.count()));
    // With tiles of 64, patch 7 covers 56 to 71 and so reaches into the next tile. Skipping the
    // last patch of each tile also keeps the index within the grid where the tiles fill the
    // reference exactly.
    for (int row = 0; row < tiles.height * patches_per_tile; ++row)
        for (int col = 0; col < tiles.width * patches_per_tile; ++col)
            if ((row + 1) % patches_per_tile != 0 && (col + 1) % patches_per_tile != 0)
                motion[grid.index(row, col)] = tile_motion[static_cast<std::size_t>(row / patches_per_tile) *
                                                               static_cast<std::size_t>(tiles.width) +
                                                           static_cast<std::size_t>(col / patches_per_tile)];
    PatchMatcher(reference, frame, motion).match(true);
    return motion;
}

} // namespace nyxe::burst
