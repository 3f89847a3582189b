// How much each frame counts in each block of a tile.
#pragma once

#include <array>

#include "vanto/alignment.h"
#include "vanto/tile.h"

namespace nyxe::vanto {

constexpr int kBlock = 2; // cells across: all their samples get one weight
constexpr int kBlockSamples = 2 * kBlock;
constexpr int kTileBlocks = kTileSide / kBlock;
static_assert(kPiece % kBlock == 0 && kDifferenceCells % kBlock == 0);

using BlockRow = std::array<float, kTileBlocks>;
using BlockPlane = std::array<BlockRow, kTileBlocks>;

// The variance that noise gives the reference's samples, in the tile's units.
struct ExpectedNoise {
    std::array<BlockPlane, 4> colours; // by position in the Bayer cell
    BlockPlane mean;
};

void expect_noise(const FrameTile& reference, const FrameNoise& noise, ExpectedNoise& expected);

struct Tolerance {
    float strict = 1;  // how much a difference beyond noise counts against a frame
    float excused = 0; // the part of it that does not, in units of the noise's variance
};

// What differs over a wide area around a cell, though too faintly to be seen in a few samples.
float faint_difference(const cv::Mat& difference, int col, int row);

// The weight of a frame that differs by noise alone is the inverse of its noise, 1 or a little more; that of the
// reference is 1. `left` and `top` tell the tile's first cell.
void weigh_tile(const FrameTile& reference, const ExpectedNoise& expected, const FrameTile& tile,
                const cv::Mat& difference, int left, int top, const Tolerance& tolerance, BlockPlane& weights);

} // namespace nyxe::vanto
