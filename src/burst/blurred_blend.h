// Averages the frames into the reference where the hand moved while the shutter was open.
#pragma once

#include <vector>

#include "base/view.h"
#include "burst/patch_weights.h"

namespace nyxe::burst {

// Returns false and does nothing when the frames are about as sharp as the reference. Otherwise the result replaces the
// reference. Needs the candidates' motion, but not their weights.
bool blend_blurred(View<std::int16_t> reference, const std::vector<Candidate>& candidates);

} // namespace nyxe::burst
