// Samples of some sensors are full below white, each colour at a level of its own. What is not seen to be clipped would
// be taken for a colour.
#pragma once

#include <span>

#include "base/records.h"

namespace nyxe {

// Makes full samples white. The frames are in the order of their exposure; `burst` counts the last ones, which are of
// the longest. Returns whether there were any.
bool whiten_full_samples(std::span<const _tag_RAWImage> frames, int burst);

} // namespace nyxe
