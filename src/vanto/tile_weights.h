// How much each frame counts in each block of a tile.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <tuple>

#include "vanto/tile.h"

namespace nyxe::vanto {

constexpr int kBlock = 2; // cells across: all their samples get one weight
constexpr int kBlockSamples = 2 * kBlock;
constexpr int kTileBlocks = kTileSide / kBlock;
static_assert(kPiece % kBlock == 0);

using BlockRow = std::array<float, kTileBlocks>;
using BlockPlane = std::array<BlockRow, kTileBlocks>;

// What differs too faintly to be seen in a few samples is looked for in fields, each with its neighbours.
constexpr int kField = 2; // blocks across
constexpr int kTileFields = kTileBlocks / kField;
static_assert(kTileBlocks % kField == 0 && kField * kBlock <= kTileMargin);

using FieldPlane = std::array<std::array<float, kTileFields>, kTileFields>;

// Sums over 3 x 3 places. At the border the outermost ones count again.
template <class Plane> void sum_neighbours(const Plane& from, Plane& to) {
    constexpr std::size_t kLast = std::tuple_size_v<Plane> - 1;
    Plane rows;
    for (std::size_t y = 0; y <= kLast; ++y) {
        const float* row = from[y].data();
        for (std::size_t x = 1; x < kLast; ++x) rows[y][x] = row[x - 1] + row[x] + row[x + 1];
        rows[y][0] = 2 * row[0] + row[1];
        rows[y][kLast] = 2 * row[kLast] + row[kLast - 1];
    }
    for (std::size_t y = 0; y <= kLast; ++y) {
        const float* above = rows[y > 0 ? y - 1 : 0].data();
        const float* below = rows[std::min(y + 1, kLast)].data();
        for (std::size_t x = 0; x <= kLast; ++x) to[y][x] = above[x] + rows[y][x] + below[x];
    }
}

// What is expected of the reference's samples, in the tile's units.
struct ExpectedNoise {
    std::array<BlockPlane, 4> colours; // variance by position in the Bayer cell
    BlockPlane mean;                   // of these variances
    std::array<FieldPlane, 4> fields;  // the same for fields
    std::array<FieldPlane, 4> leeway;  // by which the mean light of a field may differ: lamps flicker and glow
};

void expect_noise(const FrameTile& reference, const FrameNoise& noise, ExpectedNoise& expected);

struct Tolerance {
    float strict = 1;  // how much a difference beyond noise counts against a frame
    float excused = 0; // the part of it that does not, in units of the noise's variance
};

// The weight of a frame that differs by noise alone is the inverse of its noise, 1 or a little more; that of the
// reference is 1.
void weigh_tile(const FrameTile& reference, const ExpectedNoise& expected, const FrameTile& tile,
                const Tolerance& tolerance, BlockPlane& weights);

} // namespace nyxe::vanto
