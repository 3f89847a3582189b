// Averages the frames into the reference.
#pragma once

#include <vector>

#include "base/view.h"
#include "burst/patch_weights.h"

namespace nyxe::burst {

// Every sample is covered by up to four patches, whose windows sum to 1. In each of them the frames count by their
// weight, and the reference takes what they leave. The result replaces the
// reference, where no sample is below `darkest`.
void blend_patches(View<std::int16_t> reference, const std::vector<Candidate>& candidates, int darkest);

} // namespace nyxe::burst
