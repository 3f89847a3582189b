// Which frame the others are merged into.
#pragma once

#include <vector>

#include "burst/merge.h"

namespace nyxe::lumfa {

// `request` names a frame; one beyond the last means the last, -n the sharpest of the first n + 1, and -count or less
// the middle one. `white` is the largest luminance.
int choose_reference(const std::vector<burst::Frame>& frames, int request, int white);

} // namespace nyxe::lumfa
