/*
 * Averages aligned tiles into the tile of the reference, with one weight for each 4 x 4 samples of
 * another frame. The weight comes from the frame's difference map, summed over 5 x 5 blocks and
 * looked up in a table, then scaled by its sharpness. A second look at half the resolution finds
 * where too few frames agreed, and those blocks are mended in a copy. The steps share scratch
 * buffers, so a BlockMerger serves one tile at a time, and totals() tells of the latest.
 */
#include "vanto/plain/block_merge.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdlib>

#include "raw/sharpness_ratio.h"
#include "vanto/plain/difference_maps.h"
#include "vanto/plain/merge_grid.h"

namespace nyxe::vanto::plain {

namespace {

constexpr int kReach = 2;        // blocks around the one that is weighed
constexpr int kBlockSamples = 4; // across
// Frame indices must stay below this: weights_ has room for each index, the reference's own
// included though nothing is stored there.
constexpr int kMostFrames = 20;

// Rounds to the nearest entry; from 510.5 on, everything lands on the last one, which holds 0.
std::uint8_t weight_of(const WeightTable& table, float distance) {
    return table[static_cast<std::size_t>(std::min(distance + 0.5f, static_cast<float>(table.size() - 1)))];
}

} // namespace

// The index is a sum over 25 blocks, so a 25th of it is the mean difference. With a sigma of 1.2,
// entry 0 is 255 and entry 25, a mean of 1, is 111. Sigma must be above 0.
WeightTable BuildMergeWeightTable(float sigma) {
    WeightTable table;
    for (std::size_t i = 0; i < table.size(); ++i) {
        const float difference = static_cast<float>(i) / 25;
        table[i] = static_cast<std::uint8_t>(kFullWeight * std::exp(-difference * difference / sigma) + 0.5f);
    }
    table.back() = 0; // whatever differs more
    return table;
}

// A block is 2 x 2 cells or 4 x 4 samples: 64 x 48 cells make 768 blocks, 128 factors and 512
// sums. The window has two spare columns on each side for repeated edges.
BlockMerger::BlockMerger(int cols, int rows, void* memory_manager)
    : most_blocks_((cols / 2) * (rows / 2)), window_(static_cast<std::size_t>(cols / 2 + 2 * kReach), memory_manager),
      factors_(static_cast<std::size_t>(2 * cols), memory_manager),
      sums_(static_cast<std::size_t>(2 * cols * kBlockSamples), memory_manager),
      weights_(static_cast<std::size_t>(kMostFrames * most_blocks_), memory_manager),
      totals_(static_cast<std::size_t>(most_blocks_), memory_manager),
      support_(static_cast<std::size_t>(most_blocks_ / 4 + 1), memory_manager) {}

// Keeps a sum of five rows for each column, so a step down costs one row added and one taken away.
// `difference` is asked again when a row leaves and must give the same value then, or the sums
// would drift.
template <class Difference, class Use>
void BlockMerger::weigh(int cols, int rows, const WeightTable& table, float scale, Difference difference,
                        Use use) const {
    std::int32_t* window = window_.data() + kReach;
    const auto add_row = [&](int y, int sign) {
        // Rows beyond the edge repeat the outermost one: at y = 0, row 0 counts three times, for
        // -2, -1 and 0.
        const int row = std::clamp(y, 0, rows - 1);
        for (int x = 0; x < cols; ++x) window[x] += sign * difference(x, row);
    };
    std::fill_n(window, cols, 0);
    for (int y = -kReach; y <= kReach; ++y) add_row(y, 1);
    for (int y = 0; y < rows; ++y) {
        // Refilled for each row, since add_row changes only the columns between them.
        std::fill_n(window - kReach, kReach, window[0]);
        std::fill_n(window + cols, kReach, window[cols - 1]);
        for (int x = 0; x < cols; ++x) {
            const int sum = window[x - 2] + window[x - 1] + window[x] + window[x + 1] + window[x + 2];
            use(x, y, weight_of(table, static_cast<float>(sum) * scale));
        }
        add_row(y + kReach + 1, 1);
        add_row(y - kReach, -1);
    }
}

// The maps at half their size, of which one cell is looked at for each block.
void BlockMerger::find_support(std::span<const FrameMaps> maps, std::size_t reference, const BlockStrength& strength,
                               View<std::uint16_t> support) const {
    for (int y = 0; y < support.height(); ++y) std::fill_n(support.row(y), support.width(), std::uint16_t{0});
    for (std::size_t i = 0; i < maps.size(); ++i) {
        if (i == reference) continue;
        const View<const std::uint8_t> map = maps[i].differences;
        const auto difference = [&](int x, int y) {
            // Weighs 1 2 1 both ways around every fourth cell; abs mirrors cell -1 onto cell 1. If
            // the middle cell alone is 16 off, the smoothed value is 4 off, which counts as 8.
            const std::uint8_t *here = map.row(4 * y), *below = map.row(4 * y + 1);
            const std::uint8_t* above = map.row(std::abs(4 * y - 1));
            const auto column = [&](int col) { return above[col] + 2 * here[col] + below[col]; };
            const int smooth = (column(std::abs(4 * x - 1)) + 2 * column(4 * x) + column(4 * x + 1) + 8) >> 4;
            return std::abs(2 * (smooth - kSameTone));
        };
        weigh(support.width(), support.height(), strength.weights, strength.distance_scale, difference,
              [&](int x, int y, int weight) {
                  std::uint16_t& sum = support.at(x, y);
                  sum = static_cast<std::uint16_t>(sum + weight);
              });
    }
}

void BlockMerger::blend(std::span<const View<std::uint16_t>> tiles, std::size_t reference) const {
    const int width = tiles[reference].width(), blocks = width / kBlockSamples;
    const auto spread = [&](const auto* values) {
        std::uint32_t* factors = factors_.data();
        for (int x = 0; x < width; ++x) factors[x] = values[x / kBlockSamples];
        return factors;
    };
    for (int y = 0; y < total_map_.height(); ++y) {
        const auto each_row = [&](std::size_t frame, const auto& work) {
            for (int i = 0; i < kBlockSamples; ++i)
                work(tiles[frame].row(kBlockSamples * y + i), sums_.data() + i * width);
        };
        // 32 bits are enough: 20 frames weigh at most 255 + 19 * 256 = 5119, times 65535.
        each_row(reference, [&](const std::uint16_t* samples, std::uint32_t* sums) {
            for (int x = 0; x < width; ++x) sums[x] = kFullWeight * std::uint32_t{samples[x]};
        });
        for (std::size_t i = 0; i < tiles.size(); ++i) {
            if (i == reference) continue;
            // Rows are packed by this tile's own width in blocks, as MergeTileBlocks stored them,
            // while frames lie most_blocks_ apart.
            const std::size_t place = i * static_cast<std::size_t>(most_blocks_) + static_cast<std::size_t>(y * blocks);
            const std::uint32_t* factors = spread(weights_.data() + place);
            each_row(i, [&](const std::uint16_t* samples, std::uint32_t* sums) {
                for (int x = 0; x < width; ++x) sums[x] += factors[x] * samples[x];
            });
        }
        // Overwrites factors_, so the frames must all be summed up by now.
        const std::uint32_t* totals = spread(total_map_.row(y));
        each_row(reference, [&](std::uint16_t* samples, const std::uint32_t* sums) {
            for (int x = 0; x < width; ++x) {
                // The reference's own weight keeps the divisor above 0, and a block that no other
                // frame supports comes out unchanged. Samples of 1000 and 1100 at 255 each give
                // 1050.
                const std::uint32_t total = totals[x] + kFullWeight;
                samples[x] = static_cast<std::uint16_t>((sums[x] + total / 2) / total);
            }
        });
    }
}

void BlockMerger::MergeTileBlocks(std::span<const View<std::uint16_t>> tiles, std::span<const FrameMaps> maps,
                                  std::size_t reference, const BlockStrength& strength, View<std::uint16_t> mended) {
    const View<std::uint16_t> merged = tiles[reference];
    const int cols = merged.width() / kBlockSamples, rows = merged.height() / kBlockSamples;
    total_map_ = totals_.plane(cols, rows);
    std::fill_n(totals_.data(), cols * rows, std::uint16_t{0});
    for (std::size_t i = 0; i < tiles.size(); ++i) {
        if (i == reference) continue;
        const View<const std::uint8_t> map = maps[i].differences;
        std::uint16_t* weights = weights_.data() + i * static_cast<std::size_t>(most_blocks_);
        weigh(
            cols, rows, strength.weights, 1,
            [&](int x, int y) { return std::abs(2 * (map.row(2 * y)[2 * x] - kSameTone)); },
            [&](int x, int y, int weight) {
                // Equal sharpness leaves the weight as it is; a sharper frame may reach 256, just
                // above the reference, but no more.
                const int half = raw::kSameSharpness / 2;
                const int sharp = (weight * maps[i].sharpness.row(y)[x] + half) / raw::kSameSharpness;
                const auto own = static_cast<std::uint16_t>(std::min(sharp, kFullWeight + 1));
                weights[y * cols + x] = own;
                std::uint16_t& total = total_map_.at(x, y);
                total = static_cast<std::uint16_t>(total + own);
            });
    }
    const View<std::uint16_t> support = support_.plane(cols / 2, rows / 2);
    find_support(maps, reference, strength, support);
    blend(tiles, reference);
    // Mending reads `merged` and replaces weak blocks only, so the copy supplies the rest. With
    // the reference alone, support is 0 everywhere and the plain copy stands.
    for (int y = 0; y < merged.height(); ++y) std::copy_n(merged.row(y), merged.width(), mended.row(y));
    if (tiles.size() > 1) RefineWeakBlocks8(merged, maps[reference].differences, support, strength, mended);
}

} // namespace nyxe::vanto::plain
