// The hand blurs every frame in a way of its own, so what counts in the merge is also how sharp a frame is.
#pragma once

#include <array>
#include <cstdint>

#include "raw/sharpness_ratio.h"
#include "vanto/tile_weights.h"

namespace nyxe::vanto {

using SharpnessMap = std::array<std::array<std::uint8_t, kTileBlocks>, kTileBlocks>;

// How a display shows 10-bit samples, with black at `black` and white a little before the last.
std::array<std::uint8_t, 1024> BuildToneLut(int black);

raw::ToneGuide display_tone(const RawLayout& layout);

// How sharp each block of a tile is.
void measure_sharpness(const FrameTile& tile, const RawLayout& layout, const raw::ToneGuide& tone,
                       SharpnessMap& sharpness);

// Turns that of a frame into its ratio to that of the reference, as BuildSharpnessRatioMap does.
void compare_sharpness(const SharpnessMap& reference, SharpnessMap& sharpness);

// Frames count up to 1.2 times as much where they are sharper than the reference, and down to 0.8 times where they are
// less so.
void favour_sharp_frames(const SharpnessMap& ratios, BlockPlane& weights);

} // namespace nyxe::vanto
