// A little noise for the network's output, always the same: it hides the steps in which a network's 16-bit floats
// rise near white.
#pragma once

#include <cstdint>

#include "base/buffer.h"

namespace nyxe::quietnet {

// One value for each sample of a tile, on the curve's scale of 65535. All zero when `wanted` is false; empty when
// memory ran out.
Buffer<std::int16_t> make_noise(bool wanted);

} // namespace nyxe::quietnet
