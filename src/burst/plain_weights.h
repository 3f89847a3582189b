// Weights from a fixed noise model: what it can't explain has moved.
#pragma once

#include <vector>

#include "burst/merge.h"
#include "burst/patch_weights.h"

namespace nyxe::burst {

// Sets the weights to the share of the expected noise in it and what was found, by luminance and, if asked for, by the
// colour that agrees least. A dark patch, which shows little but noise, moves on to where the camera's motion has it if
// it fits there about as well.
void weigh_plainly(const Frame& reference, const NoiseModel& noise, const PlainRules& rules, bool by_colour,
                   std::vector<Candidate>& candidates);

} // namespace nyxe::burst
