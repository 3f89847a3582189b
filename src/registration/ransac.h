// The camera's movement between two images, found among point pairs of which some are wrong.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "base/homography.h"
#include "registration/corner_rules.h"
#include "registration/track.h"

namespace nyxe::registration {

// The map that most pairs agree on, or nothing when too few do or when no hand shakes that far. `size` is that of the
// images. Equal pairs give equal results.
std::optional<Homography> ransac_homography(const FitRules& rules, const std::vector<PointPair>& pairs, cv::Size size);

} // namespace nyxe::registration
