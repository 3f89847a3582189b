// In the dark the denoiser leaves clouds of colour, too wide for it to see that they are noise.
#pragma once

#include "nyxa/denoise/colour_areas.h"

namespace nyxe {

// Each area's mean becomes that of all around it which are of one colour with it, as far as noise lets one tell. Its
// cloud is what that takes away.
void dissolve_colour_clouds(ColourAreas& areas);

} // namespace nyxe
