/*
 * Finds the motion of square tiles from coarse to fine. tile_levels plans the sizes,
 * luminance_pyramid makes images to match, and search_tiles walks both from the smallest level to
 * the full one. On each level a TileMatcher first tries a window around the motion handed down,
 * then lets tiles adopt their neighbours' in two sweeps of opposite direction. refine carries the
 * result over to the next level. Plan and images must agree in size, because bounds are checked
 * against the plan alone.
 */
#include "burst/tile_search.h"

#include <cmath>
#include <limits>

#include <opencv2/imgproc.hpp>

#include "base/mat.h"
#include "base/parallel.h"
#include "burst/neighbour_sweep.h"
#include "burst/patch_cost.h"

namespace nyxe::burst {

namespace {

constexpr int kSmallestSide = 256; // images are halved while their shorter side stays above it
constexpr int kFineRadius = 3;
constexpr int kCoarseRadius = 10;

using Cost = std::int64_t (*)(const Luminance&, int, int, const Luminance&, int, int, std::int64_t);

// Tiles have to be 8, 16, 32 or 64 wide: whatever isn't listed is measured as 64.
Cost cost_of(int tile) {
    switch (tile) {
    case 8: return squared_difference<8>;
    case 16: return squared_difference<16>;
    case 32: return squared_difference<32>;
    default: return squared_difference<64>;
    }
}

// Holds the lowest cost found so far for each tile of one level. Search and sweeps share these
// costs, so a neighbour's motion has to beat what the search found. The level is kept by reference
// and must outlive the matcher.
class TileMatcher {
public:
    TileMatcher(const TileLevel& level, const cv::Mat& reference, const cv::Mat& frame)
        : level_(level), reference_(view_of<const std::int16_t>(reference)), frame_(view_of<const std::int16_t>(frame)),
          cost_(cost_of(level.tile)), costs_(static_cast<std::size_t>(level.rows()) * level.cols(), kWorst) {}

    void search(MotionField& motion) {
        // Rows can run side by side because each writes only the motion and costs of its own
        // tiles.
        parallel_each(level_.rows(), [&](int row) {
            for (int col = 0; col < level_.cols(); ++col) {
                // A copy, since try_motion overwrites this entry and the window would wander along
                // with it. A radius of 3 tries 49 motions, one of 10 tries 441.
                const Offset start = motion[index(row, col)];
                for (int y = start.y - level_.radius; y <= start.y + level_.radius; ++y)
                    for (int x = start.x - level_.radius; x <= start.x + level_.radius; ++x)
                        try_motion(row, col, {x, y}, motion);
            }
        });
    }

    // Comes after search: before it all costs are at their worst, and the first candidate inside
    // the frame would win unmeasured against the tile's own motion.
    void sweep(MotionField& motion, int step, bool rows_join) {
        sweep_neighbours(level_.rows(), level_.cols(), step, motion, rows_join,
                         [&](int row, int col, Offset candidate) { try_motion(row, col, candidate, motion); });
    }

private:
    static constexpr std::int64_t kWorst = std::numeric_limits<std::int64_t>::max();

    std::size_t index(int row, int col) const { return static_cast<std::size_t>(row) * level_.cols() + col; }

    void try_motion(int row, int col, Offset candidate, MotionField& motion) {
        Offset& best = motion[index(row, col)];
        const int x0 = col * level_.tile;
        const int y0 = row * level_.tile;
        const int x = x0 + candidate.x;
        const int y = y0 + candidate.y;
        // Motions that take the tile over the frame's edge are dropped, so the cost function is
        // only called for whole tiles.
        if (x < 0 || y < 0 || x > level_.width - level_.tile || y > level_.height - level_.tile) return;
        std::int64_t& cost = costs_[index(row, col)];
        const std::int64_t found = cost_(reference_, x0, y0, frame_, x, y, cost);
        // A tie keeps the motion that was tried first.
        if (found >= cost) return;
        cost = found;
        best = candidate;
    }

    const TileLevel& level_;
    Luminance reference_;
    Luminance frame_;
    Cost cost_;
    std::vector<std::int64_t> costs_;
};

// Hands the motion of one level to the next finer one, whose images are twice as large.
MotionField refine(const MotionField& motion, const TileLevel& from, const TileLevel& to) {
    // With equal tiles the finer level has twice as many each way, so four share a parent. Where
    // the tile doubles along with the image, the grids match one to one.
    const int tiles_per_tile = from.tile == to.tile ? 2 : 1;
    MotionField finer(static_cast<std::size_t>(to.rows()) * to.cols());
    for (int row = 0; row < to.rows(); ++row) {
        for (int col = 0; col < to.cols(); ++col) {
            // Rounding can leave the finer level a tile too many. A width of 375 holds 23 tiles of
            // 16, its half of 187 only 11; column 22 would ask for parent 11 and gets 10.
            const int parent_row = std::min(row / tiles_per_tile, from.rows() - 1);
            const int parent_col = std::min(col / tiles_per_tile, from.cols() - 1);
            const Offset& parent = motion[static_cast<std::size_t>(parent_row) * from.cols() + parent_col];
            finer[static_cast<std::size_t>(row) * to.cols() + col] = {2 * parent.x, 2 * parent.y};
        }
    }
    return finer;
}

} // namespace

std::vector<TileLevel> tile_levels(int width, int height, int tile) {
    const double ratio = static_cast<double>(std::min(width, height)) / kSmallestSide;
    // A shorter side of 3000 gives a ratio of 11.7 and so 4 levels, with sides 3000, 1500, 750 and
    // 375. Small images still get one.
    const int count = std::max(static_cast<int>(std::floor(std::log2(ratio))) + 1, 1);
    std::vector<TileLevel> levels{{width, height, tile, kFineRadius}};
    for (int i = 1; i < count; ++i) {
        const TileLevel& last = levels.back();
        const bool coarsest = i == count - 1;
        // Tiles halve down to 16, and to 8 on the coarsest level alone: 32 over four levels gives
        // 32, 16, 16, 8. The new level is complete before push_back may move the vector and leave
        // `last` dangling.
        levels.push_back({last.width / 2, last.height / 2, std::max(last.tile / 2, coarsest ? 8 : 16),
                          coarsest ? kCoarseRadius : kFineRadius});
    }
    return levels;
}

std::vector<cv::Mat> luminance_pyramid(const cv::Mat& luminance, std::size_t levels) {
    std::vector<cv::Mat> pyramid{luminance};
    while (pyramid.size() < levels) {
        cv::Mat smaller;
        const cv::Mat& last = pyramid.back();
        // The size is given because pyrDown would round odd sides up, while tile_levels rounds
        // them down.
        cv::pyrDown(last, smaller, {last.cols / 2, last.rows / 2}, cv::BORDER_REFLECT_101);
        pyramid.push_back(smaller);
    }
    return pyramid;
}

MotionField search_tiles(const std::vector<TileLevel>& levels, const std::vector<cv::Mat>& reference,
                         const std::vector<cv::Mat>& frame, bool rows_join) {
    const TileLevel& coarsest = levels.back();
    MotionField motion(static_cast<std::size_t>(coarsest.rows()) * coarsest.cols());
    for (std::size_t i = levels.size(); i-- > 0;) {
        // Costs of different levels can't be compared, so each level starts with a fresh matcher.
        TileMatcher matcher(levels[i], reference[i], frame[i]);
        matcher.search(motion);
        // The last sweep of the full image runs forward, the direction changes from level to level.
        const int step = i % 2 == 0 ? -1 : 1;
        matcher.sweep(motion, step, rows_join);
        matcher.sweep(motion, -step, rows_join);
        if (i > 0) motion = refine(motion, levels[i], levels[i - 1]);
    }
    return motion;
}

} // namespace nyxe::burst
