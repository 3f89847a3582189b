// Grain in the picture's brightness looks like film, grain in its colours like a fault.
#pragma once

#include "base/records.h"

namespace nyxe {

// Red and blue of the denoised frame follow its green as they do all around, unless they differ by more than the noise
// that is left. `noisy` is the frame as it was before.
void calm_colours(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised);

} // namespace nyxe
