// The columns of a sensor have small offsets of their own, the same in every frame. At high gain they show as upright
// lines in the dark, which merges keep.
#pragma once

#include <span>

#include "base/records.h"

namespace nyxe {

// Takes the offsets of columns out of all frames. The darker exposures tell them from the scene: they have little of
// its light. The frames are in the order of their exposure; `burst` counts the last ones, which are of the longest.
// Black lies where the frames say. Returns whether there were any; frames of an even sensor stay as they are.
bool calm_column_noise(std::span<const _tag_RAWImage> frames, int burst);

} // namespace nyxe
