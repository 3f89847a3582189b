// On flat things in the dark the denoiser leaves blotches, which are wider than grain.
#pragma once

#include "base/records.h"

namespace nyxe {

// Small areas of the denoised frame become as bright as those around them that differ by no more than noise. What is
// within an area stays: grain, and fine detail. `noisy` is the frame as it was before.
void even_out_blotches(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised);

} // namespace nyxe
