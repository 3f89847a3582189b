// Takes false colours out of the deepest shadows of a RAW frame.
#pragma once

#include <cstdint>

#include "base/view.h"

namespace nyxe {

// In place, on white-balanced samples of `depth` bits with black at 0. The darker a Bayer cell is, the closer its
// colours move to the gray of its own brightness. `level` is 1 to 100; up to 79 it says how close they get, beyond that
// how bright a cell may be. 0 changes nothing.
void neutralise_dark(View<std::uint16_t> frame, int bayer, int depth, int level);

} // namespace nyxe
