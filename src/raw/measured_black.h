// Where black truly lies. Sensors drift as they get warm, and at high gain a level that is reported wrongly by two
// steps of 1023 turns what is dark in the picture purple or green.
#pragma once

#include <span>

#include "base/records.h"
#include "raw/block_means.h"

namespace nyxe {

// A darker exposure has a known share of the light of the brightest one, but all of its black. Where that surely is not
// what the camera says, the black levels of the frames change, and their blocks with them. The frames are in the order
// of their exposure; `burst` counts the last ones, which are of the longest. Returns the most by which the burst's
// level changed.
int measure_black_levels(std::span<_tag_RAWImage> frames, std::span<BlockMeans> blocks, int burst);

} // namespace nyxe
