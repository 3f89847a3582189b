// Lights that one exposure clips, as a darker one would show them in the same place.
#pragma once

#include "nyxa/fusion/exposure_blend.h"

namespace nyxe {

// Lamps swing, people pass before windows, and whoever is overexposed has moved: then the darker exposure shows
// something else where the brighter one clips. But somewhere near it shows the same light, which looks alike once it is
// clipped. Writes that into `darker`, whose samples must be its own, and takes the noise out of the colours of all
// other highlights: `noise` is the variance that is left there for each unit of light, with the brighter one's white
// at 1.
void complete_lights(const Exposure& darker, const Exposure& brighter, float noise, int bayer);

// 255 for the Bayer cells (CV_8UC1) of what has moved and is white in part.
cv::Mat moved_lights(const Exposure& darker, const Exposure& brighter, float noise);

} // namespace nyxe
