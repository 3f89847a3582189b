// Cloth, blinds, brickwork: patterns that the denoiser took for noise.
#pragma once

#include "base/records.h"

namespace nyxe {

// What it took away is noise and changes from place to place, but a pattern stays the same wave all over a thing. Such
// waves are given back to `denoised`.
void restore_patterns(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised);

} // namespace nyxe
