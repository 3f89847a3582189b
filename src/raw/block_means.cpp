/*
 * Averages the frame over square blocks, separately for each position of the Bayer cell, and
 * subtracts that position's black level. The block size follows from the frame's, and the blocks
 * are then filled row by row in parallel. Samples beyond the last whole block at the right and
 * bottom belong to none.
 */
#include "raw/block_means.h"

#include <algorithm>
#include <cstdint>

#include "base/parallel.h"

namespace nyxe {

namespace {

constexpr int kCols = 32;
constexpr int kUnit = 16; // that block sizes are made of

std::array<float, 4> mean_of_block(const _tag_RAWImage& frame, int left, int top, int size, int row_step) {
    // Matches the loops below only if row_step divides size, and row_step must be even to stay on
    // one Bayer row. Size 112 and step 4 give 56 * 28 = 1568.
    const float samples = static_cast<float>(size / 2 * (size / row_step));
    std::array<float, 4> means;
    for (std::size_t position = 0; position < 4; position += 2) {
        std::uint32_t even = 0, odd = 0;
        for (int y = top + static_cast<int>(position / 2); y < top + size; y += row_step) {
            const std::uint16_t* row = frame.view().row(y) + left;
            for (int x = 0; x < size; x += 2) {
                even += row[x];
                odd += row[x + 1];
            }
        }
        // Negative where the block is darker than the reported black.
        means[position] = static_cast<float>(even) / samples - static_cast<float>(frame.black_level[position]);
        means[position + 1] = static_cast<float>(odd) / samples - static_cast<float>(frame.black_level[position + 1]);
    }
    return means;
}

} // namespace

BlockMeans::BlockMeans(const _tag_RAWImage& frame, int row_step) {
    const int usual = std::min(frame.width / kCols, frame.height / 2); // wide strips have two rows of them, too
    // A frame of 4000 x 3000 has min(125, 1500) = 125, rounded down to 112: 35 columns and 26
    // rows.
    const int size = std::max(usual / kUnit, 1) * kUnit;
    cols = frame.width / size;
    rows = frame.height / size;
    row_height = static_cast<double>(size) / frame.height;
    means.resize(static_cast<std::size_t>(cols * rows));
    parallel_ranges(rows, 4, [&](int begin, int end) {
        for (int y = begin; y < end; ++y)
            for (int x = 0; x < cols; ++x)
                means[static_cast<std::size_t>(y * cols + x)] =
                    mean_of_block(frame, x * size, y * size, size, row_step);
    });
}

} // namespace nyxe
