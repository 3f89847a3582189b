// Brightens the corners of the merged frame.
#pragma once

#include <cstdint>

#include "base/view.h"
#include "nyxe/nyxe.h"

namespace nyxe::lumfa {

// Multiplies the samples by the gains between the nearest points of the table, which reaches from the frame's first
// Bayer cell to its last. Its planes are red, green beside red, green beside blue and blue.
void lumfa_lens_shading(View<std::int16_t> frame, const OvlxImage& table, int bayer);

} // namespace nyxe::lumfa
