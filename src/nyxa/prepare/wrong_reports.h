// Frames that were not taken as their metadata says.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

// Where shutter times contradict the exposure values that the caller gave and the frames show those, the shutter times
// follow what is seen. `frames` still have the caller's values.
void correct_shutters(std::vector<_tag_RAWImage>& frames);

// Where the reported black levels differ from frame to frame and the frames' own don't, all get the one that fits best.
void correct_black_levels(std::vector<_tag_RAWImage>& frames);

// Frames that are as bright as most others although longer or shorter exposures were reported get the report of those.
// `by_exposure` has the same frames in their order. Returns whether there were any.
bool correct_reports(std::vector<_tag_RAWImage>& frames, const std::vector<_tag_RAWImage>& by_exposure);

} // namespace nyxe
