// Blue lights in the darker exposures, which highlights are taken from.
#pragma once

#include <vector>

#include "nyxa/align/align_exposures.h"

namespace nyxe {

// Changes the frames of the exposures below the reference as the tuning asks, in place. Both lists have one order, and
// the frames still lie as they were taken.
void calm_blue_lights(const std::vector<_tag_RAWImage>& frames, const std::vector<AlignedExposure>& exposures,
                      const effect_param& tuning);

} // namespace nyxe
