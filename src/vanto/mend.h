// Calms the noise that merging has left, from the surroundings of each cell.
#pragma once

#include "vanto/tile_weights.h"

namespace nyxe::vanto {

// The cells of a tile, each taken apart into its brightness and three differences. Noise is the same in all of them,
// but most of a picture shows only in the first.
struct CellParts {
    alignas(64) float values[4][kTileSide][kTileSide];
};

void take_apart(const float (&samples)[kTileSamples][kTileSamples], CellParts& parts);

// The core of the tile. `noise` is the share of a single frame's variance that is left in each block. `calm` tells how
// far noise is calmed where all frames count: 0 not at all, 1 wholly. Where few of them do, it is calmed down to the
// same level. `frames` is their number.
void mend(const CellParts& merged, const BlockPlane& noise, const ExpectedNoise& expected, int frames, float calm,
          CellParts& mended);

} // namespace nyxe::vanto
