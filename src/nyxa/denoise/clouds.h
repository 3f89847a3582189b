// What the denoiser sees too little of at once to know it as noise: clouds of light and colour, wider than grain.
#pragma once

#include "base/records.h"

namespace nyxe {

// Small areas of the denoised frame become like those around them, as far as noise lets one tell. What is within an
// area stays: grain, and fine detail. `noisy` is the frame as it was before; both are white-balanced. Their black
// may lie `black_doubt` too high or too low.
void dissolve_clouds(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised, float black_doubt);

} // namespace nyxe
