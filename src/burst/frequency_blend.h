// Averages the frames into the reference frequency by frequency.
#pragma once

#include <vector>

#include "base/view.h"
#include "burst/patch_weights.h"

namespace nyxe::burst {

// Each patch is transformed (DCT); a frame's frequency counts as far as its difference from the reference can be
// noise in all four colours. Costs about ten times blend_patches. The result replaces the reference.
void blend_frequencies(View<std::int16_t> reference, const NoiseModel& noise, const std::vector<Candidate>& candidates,
                       int darkest);

} // namespace nyxe::burst
