// Some samples of a sensor serve its autofocus: half of each is covered, in a pattern that repeats over the frame. They
// are darker, and a bright sky shows them as rows of dots.
#pragma once

#include <span>

#include "base/records.h"

namespace nyxe {

// Gives them the light of their neighbours of the same colour, in all frames. The last one and that before it are
// looked at: two of one exposure. Returns how many places of the pattern have one; 0 where the camera has done it.
int mend_focus_samples(std::span<const _tag_RAWImage> frames);

} // namespace nyxe
