// Gives a denoised frame some of its noise back: a picture without any looks painted.
#pragma once

#include "base/records.h"

namespace nyxe {

// `denoise_intensity` is the share of the denoised frame, 0..100: 100 leaves `denoised` as it is. Colours that white
// balance amplifies get less noise back.
void backfill_raw_noise(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, int denoise_intensity);

} // namespace nyxe
