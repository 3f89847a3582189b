// Fuses exposures of one scene that were split into brightness and colour.
#pragma once

#include <vector>

#include "nyxa/demosaiced/fusion_weights.h"
#include "nyxa/demosaiced/luma_ratio.h"

namespace nyxe {

// `exposures` as for calc_fusion_mask; they are used up.
LumaRatio RawHDRFusion_1(std::vector<LumaRatio>& exposures, const FusionSettings& settings);

} // namespace nyxe
