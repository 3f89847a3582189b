// The tiles of a frame of which only a part shows.
#pragma once

#include <cstdint>
#include <vector>

#include "base/view.h"
#include "quietnet/tile_plan.h"

namespace nyxe::quietnet {

// Tiles that hold every area that shows (QuietnetParam's `shown`), so cut and shared that they are few. What shows
// comes out as it does when all of the plan's tiles run, within one unit of a sample.
std::vector<Tile> shown_tiles(const TilePlan& plan, View<const std::uint8_t> areas);

} // namespace nyxe::quietnet
