// One piece of the burst at a time: the same place of the scene cut out of every frame, small enough to stay in the
// processor's cache. Places count in Bayer cells.
#pragma once

#include <cstdint>

#include "base/view.h"
#include "registration/tile_registration.h"
#include "vanto/frame_noise.h"

namespace nyxe::vanto {

constexpr int kTileCore = 64;  // cells across, which the merge writes
constexpr int kTileMargin = 4; // cells around them, which it looks at
constexpr int kWideMargin = 8; // where the frames are blurred: half a patch
constexpr int kTileSide = kTileCore + 2 * kTileMargin;
constexpr int kTileSamples = 2 * kTileSide;

constexpr int kPiece = 8; // cells across that are shifted by one distance
constexpr int kTilePieces = kTileSide / kPiece;
static_assert(kTileSide % kPiece == 0);

// Samples count on the 14-bit scale, doubled and above black: the finest steps that 16 bits hold.
constexpr int kSampleUnit = 2;

struct FrameTile {
    alignas(64) std::int16_t samples[kTileSamples][kTileSamples];
    // How much noise a sample has left, 1 for all of its variance. Shifting by less than a cell averages neighbours.
    // 0 where the frame does not show the place.
    float noise[kTilePieces][kTilePieces];
};

// Cells beyond the frame repeat its edge.
void cut_tile(View<const std::uint16_t> frame, const RawLayout& layout, int left, int top, FrameTile& tile);

// `motion` leads from the cells of the reference to those of the frame.
void cut_moved_tile(View<const std::uint16_t> frame, const RawLayout& layout, const registration::PictureMotion& motion,
                    int left, int top, FrameTile& tile);

} // namespace nyxe::vanto
