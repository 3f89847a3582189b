// Sharpens a RAW frame colour by colour, with strengths to tune.
#pragma once

#include <cstdint>

#include "base/view.h"
#include "vanto/sharpen_tables.h"

namespace nyxe {

// Each sample moves away from the mean of those of its colour around it: the more, the more detail there is. `source`
// holds `depth`-bit samples (10 to 14) in the Bayer order `bayer`. Both frames have one size, at least 16 x 16, and
// different memory. Returns 0, 2 for frames that do not fit or 4 when memory runs out; `result` holds the frame as it
// was then.
int KVANTO_RawSharpen(View<const std::uint16_t> source, View<std::uint16_t> result, int depth, int bayer,
                      const SharpenTuning& tuning);

} // namespace nyxe
