// The part of a picture that all frames of its burst show.
#pragma once

#include "nyxe/nyxe.h"
#include "vanto/alignment.h"

namespace nyxe::vanto {

// In samples; right and bottom are exclusive. The frames have `cells` Bayer cells.
__tag_rect find_valid_area(const Motions& motions, cv::Size cells);

} // namespace nyxe::vanto
