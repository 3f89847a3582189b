// What every launcher does with the merged frame.
#pragma once

#include "base/records.h"

namespace nyxe {

// Copies the merged frame into plane 0 of the output, where it keeps its noise for the denoiser's back-fill.
void write_output(const _tag_RAWImage& merged, OvlxImage& output);

// The output is valid where the merged area is, less the samples that later filters reach over its edge.
void narrow_valid_area(__tag_rect& area, const __tag_rect& merged);

} // namespace nyxe
