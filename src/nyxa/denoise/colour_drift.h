// The denoiser's colours drift a little in deep shadows, where it must guess them.
#pragma once

#include "base/records.h"

namespace nyxe {

// Gives wide areas of the denoised frame the mean colours that they have in the noisy one: over so many samples noise
// means nothing. Only for merged frames, whose noise black does not cut off on one side.
void restore_mean_colours(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised);

} // namespace nyxe
