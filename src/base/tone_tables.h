// The pipeline's encoding of brightness: how far apart two linear values look. Thumbnails, synthetic exposures and the
// local tone stage all work on encoded values.
#pragma once

#include <cstdint>
#include <vector>

namespace nyxe {

using ToneTable = std::vector<std::uint16_t>; // 1024 entries

// From 10-bit linear to encoded values on a 14-bit scale: straight at first, 60 a step, up to 16336.
const ToneTable& dro_gamma_lut();

// From 10-bit encoded to 12-bit linear values: the way back, up to rounding.
const ToneTable& dro_degamma_lut();

// The light that a thumbnail's code stands for; 1 is white.
float light_of(std::uint8_t code);

} // namespace nyxe
