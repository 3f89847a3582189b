// Tiles of a burst in which the hand moved while the shutter was open.
#pragma once

#include <span>

#include "raw/blurred_burst.h"
#include "vanto/alignment.h"
#include "vanto/tile_weights.h"

namespace nyxe::vanto {

// From some tiles all over the picture. It tells whether they are blurred at all.
raw::BlurredBurst measure_blur(const Burst& burst, const Motions& motions, const Tolerance& tolerance,
                               void* memory_manager);

// The frames' tiles that begin at this cell.
raw::BurstPart part_of(const Burst& burst, std::span<const FrameTile> tiles, int left, int top);

} // namespace nyxe::vanto
