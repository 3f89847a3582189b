// Lamps that sway in the wind: every exposure shows them a few samples beside their place in the others.
#pragma once

#include <vector>

#include <opencv2/core.hpp>

#include "base/records.h"
#include "nyxa/align/align_exposures.h"

namespace nyxe {

// Moves the lamps of the darker exposures' frames (`darker`, which lie on the reference) to where the reference shows
// them. It clips them, and would get a dark rim on one side where a darker exposure shows what is beside the lamp. What
// someone hides of a lamp there is completed from the rest of it. `ghosts` (a thumbnail) forgets the lamps that lie in
// place then.
void settle_swaying_lights(std::vector<cv::Mat>& darker, const std::vector<AlignedExposure>& exposures,
                           const _tag_RAWImage& reference, cv::Mat& ghosts);

} // namespace nyxe
