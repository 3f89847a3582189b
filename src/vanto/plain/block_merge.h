// Merges the frames of a tile block by block: each counts by how little it departs from the reference around the block.
// What few frames support is seen on a coarser level, and takes its calm from the blocks beside it instead.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/buffer.h"
#include "base/view.h"

namespace nyxe::vanto::plain {

constexpr int kFullWeight = 255; // that of the reference

// The weight of a frame by 25 times its mean difference. The larger `sigma`, the more may pass for noise.
using WeightTable = std::array<std::uint8_t, 512>;
WeightTable BuildMergeWeightTable(float sigma);

// What is known of one frame of a tile.
struct FrameMaps {
    View<std::uint8_t> differences; // by cell, from the reference; of the reference itself, its smoothed greens
    View<std::uint8_t> sharpness; // by block of 2 x 2 cells, raw::kSameSharpness where it is as sharp as the reference
};

struct BlockStrength {
    WeightTable weights;
    float distance_scale = 1; // on the differences, where support is looked for
    int support = 0;          // blocks whose other frames together weigh less are weak
};

// The memory of one thread.
class BlockMerger {
public:
    BlockMerger() = default;

    // For tiles of up to this many cells.
    BlockMerger(int cols, int rows, void* memory_manager);

    // False when memory ran out.
    explicit operator bool() const { return window_ && factors_ && sums_ && weights_ && totals_ && support_; }

    // Merges the tiles into that of the reference, and the same with its weak blocks mended into `mended`.
    void MergeTileBlocks(std::span<const View<std::uint16_t>> tiles, std::span<const FrameMaps> maps,
                         std::size_t reference, const BlockStrength& strength, View<std::uint16_t> mended);

    // What all frames but the reference weighed, by block.
    View<const std::uint16_t> totals() const { return total_map_; }

private:
    // Calls use(x, y, weight) for each block; `difference` tells how much speaks against the frame in a block.
    template <class Difference, class Use>
    void weigh(int cols, int rows, const WeightTable& table, float scale, Difference difference, Use use) const;

    void find_support(std::span<const FrameMaps> maps, std::size_t reference, const BlockStrength& strength,
                      View<std::uint16_t> support) const;
    void blend(std::span<const View<std::uint16_t>> tiles, std::size_t reference) const;

    int most_blocks_ = 0;
    Buffer<std::int32_t> window_;   // sums over the rows of the window, by column
    Buffer<std::uint32_t> factors_; // the weight of each sample of a row
    Buffer<std::uint32_t> sums_;    // four rows
    Buffer<std::uint16_t> weights_; // by frame and block
    Buffer<std::uint16_t> totals_;
    Buffer<std::uint16_t> support_;
    View<std::uint16_t> total_map_;
};

// Replaces the 4 x 4 samples of each weak block by a mean with those around them, as far as the reference's greens are
// alike there. `support` has a value for each 8 x 8 samples.
void RefineWeakBlocks8(View<const std::uint16_t> merged, View<const std::uint8_t> greens,
                       View<const std::uint16_t> support, const BlockStrength& strength, View<std::uint16_t> mended);

} // namespace nyxe::vanto::plain
