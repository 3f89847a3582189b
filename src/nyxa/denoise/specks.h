// In the dark the denoiser takes some noise for detail: specks and worms a few samples wide.
#pragma once

#include "base/records.h"

namespace nyxe {

// Groups of four by four samples of the denoised frame become as bright as those around them that differ by no more
// than noise. `noisy` is the frame as it was before; both are white-balanced.
void even_out_specks(const _tag_RAWImage& noisy, const _tag_RAWImage& denoised);

} // namespace nyxe
