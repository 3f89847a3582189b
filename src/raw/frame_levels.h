// Frames of one exposure that differ in brightness: lamps flicker with the mains, and a sensor's black level drifts.
#pragma once

#include <span>

#include "base/records.h"
#include "raw/block_means.h"

namespace nyxe {

// Makes the frames as bright as the brightest one is in each place. Frames that differ by less than merges bear stay as
// they are. Returns whether they differed.
bool level_frames(std::span<const _tag_RAWImage> frames, std::span<const BlockMeans> blocks);

} // namespace nyxe
