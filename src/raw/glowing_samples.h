// Samples that glow by themselves: a warm sensor has thousands of them, and they show in the dark, where a merge would
// keep those of the frame that it stands on.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

// Gives them the light of their neighbours of the same colour, in all frames. `burst` counts the last frames, which are
// of the longest exposure: what glows does so in the same place of each. Returns how many there were.
int calm_glowing_samples(const std::vector<_tag_RAWImage>& frames, int burst);

} // namespace nyxe
