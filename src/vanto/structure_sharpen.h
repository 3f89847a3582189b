// Sharpens a RAW frame without waking its noise.
#pragma once

#include <cstdint>

#include "base/view.h"

namespace nyxe {

// Bayer cells move away from their neighbours, the more the further the place stands out from the frame's noise, which
// is measured on the frame itself. `source` holds `depth`-bit samples, black at 0. `sharpness` reaches from 0 to 107.
// Both frames have one size, at least 16 x 16, and different memory. Returns 0, 2 for frames that do not fit or 4 when
// memory runs out; `result` holds the frame as it was then.
int sharpen_structure(View<const std::uint16_t> source, View<std::uint16_t> result, int depth, int sharpness);

} // namespace nyxe
