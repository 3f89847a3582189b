// The denoiser's colours drift a little in deep shadows, where it must guess them.
#pragma once

#include "base/records.h"

namespace nyxe {

// Gives wide areas of the denoised frame the mean colours that they have in the noisy one: over so many samples noise
// means nothing. Where black cuts some of it off, the rest tells what the mean was.
void restore_mean_colours(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised);

} // namespace nyxe
