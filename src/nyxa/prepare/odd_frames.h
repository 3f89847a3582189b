// Frames that show something else than the others: the phone was turned away while the capture went on, or something
// was held before it.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

// Takes away the frames that show what no other one of their exposure does, where all the others agree. `frames` are
// sorted by exposure.
void leave_out_odd_frames(std::vector<_tag_RAWImage>& frames);

// Whether a darker exposure of something else is dark where the brightest one is white: it would show in lights.
bool has_other_lights(const _tag_RAWImage& darker, const _tag_RAWImage& brightest);

} // namespace nyxe
