// Whether black lies where the camera says, and what a sensor loses whose noise ends there.
#pragma once

#include <span>

#include "base/records.h"

namespace nyxe {

// Cameras that measure black report another level for each frame, but a merge takes one for all of its frames: brings
// them to the highest. Where one is more than twice another, not all were measured, and they stay.
void share_black_levels(std::span<_tag_RAWImage> frames);

// A sensor that has black at 0 cuts off the lower half of the noise in the dark, and what is left is too bright there.
// Raises the frames and their black levels, all but the samples at 0: then those stand for the noise that was cut. The
// darkest exposure comes first; `step` is the least difference between two samples. Returns whether there was any.
bool raise_clipped_noise(std::span<_tag_RAWImage> frames, int step);

} // namespace nyxe
