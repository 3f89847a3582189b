// Whether the hand moved while the frames were exposed: a quick look, which spares most bursts a close one.
#pragma once

#include "vanto/alignment.h"

namespace nyxe::vanto {

// The share of its fine structure that a frame shows on average beside the reference, which is the sharpest: as much as
// it may be where noise hides it. People who pass hardly change it.
float structure_kept(const Burst& burst, const Motions& motions);

} // namespace nyxe::vanto
