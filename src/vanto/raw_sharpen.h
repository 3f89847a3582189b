// Sharpens a RAW frame without waking its noise.
#pragma once

#include <cstdint>

#include "base/view.h"

namespace nyxe {

// Each sample moves away from the mean of its neighbours of the same colour, the more the more detail the place shows;
// towards the border of the frame, where lens shading has raised the noise, more detail is asked for. `source` holds
// `depth`-bit samples in this Bayer order, black at 0. Both frames have one size, at least 16 x 16, and different
// memory. Returns 0, 2 for frames that do not fit or 4 when memory runs out; `result` holds the frame as it was then.
int KVANTO_RawSharpen(View<const std::uint16_t> source, View<std::uint16_t> result, int bayer, int depth,
                      int sharpness);

} // namespace nyxe
