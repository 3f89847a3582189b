// Frames of one exposure that differ in brightness: lamps flicker with the mains, and a sensor's black level drifts.
#pragma once

#include <span>

#include "base/records.h"
#include "raw/block_means.h"

namespace nyxe {

// Makes the frames as bright as the brightest one is in each place. Frames that differ by less than merges bear stay as
// they are. Returns whether they differed.
bool level_frames(std::span<const _tag_RAWImage> frames, std::span<const BlockMeans> blocks);

// Lamps and screens flicker most while the shutter is open for less than a period: makes the rows of a darker exposure
// as bright as the brightest one says. It stays as it is where that doesn't surely explain how the two differ, or where
// another level of black does so better. Returns whether it changed.
bool level_exposure(const _tag_RAWImage& darker, const BlockMeans& blocks, const _tag_RAWImage& brightest,
                    const BlockMeans& brightest_blocks);

} // namespace nyxe
