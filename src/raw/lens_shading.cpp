/*
 * Turns coarse gain grids into a map with one 16-bit gain a sample, and applies it. First
 * lsc_resize makes a grid for each of the four Bayer positions, with white balance multiplied in,
 * then interpolates between grid rows and after that between columns. The map goes to
 * apply_lsc_digitalgain, which needs it in the size and Bayer order of the frame. That rewrites
 * the samples in place, so a second run would subtract the black levels again. Rows are handled in
 * parallel, as none needs the result of another.
 */
#include "raw/lens_shading.h"

#include <array>
#include <vector>

#include "base/bayer.h"
#include "base/convert.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

// For a disabled table. All points of a grid then hold the same gain, so its size does not change
// the map; it only needs two points each way.
constexpr int kPlainCols = 17;
constexpr int kPlainRows = 13;

// Where one row or column of Bayer cells lies on the grid: `low` of 256 parts of point `index`, the rest of the next.
struct GridPosition {
    int index;
    std::uint32_t low;
};

std::vector<GridPosition> grid_positions(int cells, int points) {
    std::vector<GridPosition> positions(static_cast<std::size_t>(cells));
    // The outer points lie on the frame's edges, and a cell counts by its centre. With 8 cells and
    // 3 points, cell 4 is at 0.25 * 4.5 = 1.125: index 1 and low 0.875 * 256 = 224.
    const double scale = static_cast<double>(points - 1) / cells;
    for (int cell = 0; cell < cells; ++cell) {
        const double at = scale * (cell + 0.5);
        // Keeps index + 1 on the grid, even if rounding should carry the last cell onto the last
        // point.
        const int index = std::min(static_cast<int>(at), points - 2);
        positions[static_cast<std::size_t>(cell)] = {index, static_cast<std::uint32_t>((index + 1 - at) * 256)};
    }
    return positions;
}

// The grid of one position of the Bayer cell, with white balance, 1024 = 1.0.
struct GainGrid {
    // Both sizes must stay declared before `gains`, whose length is computed from them.
    int cols;
    int rows;
    std::vector<std::uint16_t> gains;

    GainGrid(const _tag_KEL_LenshadingTable& grid, int channel, float wb_gain)
        : cols(grid.enable_lsc ? grid.lsc_w : kPlainCols), rows(grid.enable_lsc ? grid.lsc_h : kPlainRows),
          gains(static_cast<std::size_t>(cols * rows)) {
        for (std::size_t i = 0; i < gains.size(); ++i) {
            const float gain = grid.enable_lsc ? usable_gain(grid.table[channel][i]) : 1.0f;
            gains[i] = truncate<std::uint16_t>(gain * 1024.0f * wb_gain);
        }
    }

    // One row of the grid, interpolated between two, 256 times as large.
    void blend_rows(GridPosition y, std::uint32_t* row) const {
        const std::uint16_t* upper = &gains[static_cast<std::size_t>(y.index * cols)];
        const std::uint16_t* lower = upper + cols;
        for (int i = 0; i < cols; ++i) row[i] = upper[i] * y.low + lower[i] * (256 - y.low);
    }
};

} // namespace

void lsc_resize(const _tag_KEL_LenshadingTable& grid, cv::Mat& gain_map, int bayer, const float* wb_gains) {
    const int Ws = grid.lsc_w;
    const int Hs = grid.lsc_h;
    QV_ASSERT(Ws * Hs <= 1024);
    // Interpolation reads a point and the next one, so a single row or column would not do.
    QV_ASSERT(!grid.enable_lsc || (Ws >= 2 && Hs >= 2));

    const std::array<int, 4> channels = bayer_channels(bayer);
    const std::array<float, 4> wb =
        is_bayer_order(bayer) ? bayer_spread(wb_gains, bayer) : std::array<float, 4>{1, 1, 1, 1};
    // In the order of Bayer positions: 0 and 1 are the upper row of a cell, 2 and 3 the lower,
    // which is how the rows below pick theirs.
    std::vector<GainGrid> grids;
    for (std::size_t i = 0; i < 4; ++i) grids.emplace_back(grid, channels[i], usable_gain(wb[i]));

    const auto map = view_of<std::uint16_t>(gain_map);
    const std::vector<GridPosition> ys = grid_positions(map.height() / 2, grids[0].rows);
    const std::vector<GridPosition> xs = grid_positions(map.width() / 2, grids[0].cols);
    std::vector<int> cells(static_cast<std::size_t>(grids[0].cols)); // between each point and the next one
    for (const GridPosition x : xs) ++cells[static_cast<std::size_t>(x.index)];
    // Whole cells only: an odd last row or column of the map is not written.
    parallel_rows(map.height() / 2 * 2, map.width(), [&](int y) {
        // Kept inside the body, so that rows running at the same time do not share them.
        std::uint32_t even[_tag_KEL_LenshadingTable::kMaxPoints];
        std::uint32_t odd[_tag_KEL_LenshadingTable::kMaxPoints];
        const GridPosition at = ys[static_cast<std::size_t>(y / 2)];
        grids[static_cast<std::size_t>(y % 2 * 2)].blend_rows(at, even);
        grids[static_cast<std::size_t>(y % 2 * 2 + 1)].blend_rows(at, odd);
        std::uint16_t* out = map.row(y);
        for (std::size_t x = 0; x < xs.size();) {
            // Indexes never fall along a row, so cells between the same two points are neighbours
            // and `i` holds for the whole inner loop. 8 cells on 3 points make two runs of 4.
            const int i = xs[x].index;
            const std::size_t end = x + static_cast<std::size_t>(cells[static_cast<std::size_t>(i)]);
            for (; x < end; ++x) {
                const std::uint32_t low = xs[x].low;
                // Each of the two blends multiplies by 256, which the shift takes off again. The
                // largest sum, 65535 * 65536, still fits into 32 bits.
                out[2 * x] = static_cast<std::uint16_t>((even[i] * low + even[i + 1] * (256 - low)) >> 16);
                out[2 * x + 1] = static_cast<std::uint16_t>((odd[i] * low + odd[i + 1] * (256 - low)) >> 16);
            }
        }
    });
}

void apply_lsc_digitalgain(const _tag_RAWImage& frame, const cv::Mat& gain_map, std::uint32_t black) {
    const auto samples = frame.view();
    const auto map = view_of<const std::uint16_t>(gain_map);
    QV_ASSERT(map.width() == samples.width() && map.height() == samples.height());

    const std::uint32_t white = white_level(frame.depth);
    const auto stretch = [&](std::uint32_t level) {
        // A black level at or above white gives 0 instead of a division by zero or a wrapped
        // difference. With white 1023 and black 64 the factor is 1023 * 1024 / 959 = 1092, about
        // 1.07.
        const std::uint32_t factor = level < white ? white * 1024 / (white - level) : 0;
        const float gain = usable_gain(frame.ispGain) * static_cast<float>(factor);
        return ClippedGain(truncate<std::uint32_t>(gain + 0.5f), white);
    };
    parallel_rows(samples.height() / 2 * 2, samples.width(), [&](int y) {
        const std::uint32_t* levels = &frame.black_level[y % 2 * 2];
        const std::uint32_t even_black = levels[0];
        const std::uint32_t odd_black = levels[1];
        const ClippedGain even = stretch(even_black);
        const ClippedGain odd = stretch(odd_black);
        // What lies below black is as far below it as the same light would be above.
        const auto lift = [=](std::uint32_t sample, std::uint32_t level, std::uint32_t map_gain,
                              ClippedGain stretched) {
            const bool above = sample >= level;
            // The distance is taken in the direction that is not negative, as unsigned numbers
            // would wrap. A sample 500 above black with a map gain of 2048 enters the stretch as
            // 1000.
            const std::uint32_t light = stretched((above ? sample - level : level - sample) * map_gain >> 10);
            // Below black the result stops at 0, so with `black` 0 all such samples become 0.
            return static_cast<std::uint16_t>(above ? black + light : black - std::min(light, black));
        };
        std::uint16_t* row = samples.row(y);
        const std::uint16_t* gain = map.row(y);
        // Goes by pairs, so the last sample of an odd width stays as it was.
        for (int x = 0; x + 1 < samples.width(); x += 2) {
            row[x] = lift(row[x], even_black, gain[x], even);
            row[x + 1] = lift(row[x + 1], odd_black, gain[x + 1], odd);
        }
    });
}

} // namespace nyxe
