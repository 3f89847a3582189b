// Large lights such as windows, screens and shop fronts, of which people who pass hide another part in every exposure.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "nyxa/align/align_exposures.h"

namespace nyxe {

// Where the reference clips such a light, and one of two darker exposures shows something before it but the other one
// the light, the first gets it from the second: in its frame (`darker`, moved onto the reference) and its thumbnails.
// In these lights `ghosts` (a thumbnail) is where an exposure still shows something else then, be it as bright.
void share_lights(std::vector<cv::Mat>& darker, std::vector<AlignedExposure>& exposures, const _tag_RAWImage& reference,
                  cv::Mat& ghosts);

} // namespace nyxe
