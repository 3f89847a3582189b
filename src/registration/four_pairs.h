// The plainest way to a map between two images: four pairs drawn at random give a guess, and the one that most pairs
// agree with is fitted to all of these.
#pragma once

#include <optional>
#include <vector>

#include "base/homography.h"
#include "registration/track.h"

namespace nyxe::registration {

// Nothing for fewer than nine pairs. The map may be one that no camera makes. Equal pairs give equal results.
std::optional<Homography> lumfa_ransac_homography(const std::vector<PointPair>& pairs);

} // namespace nyxe::registration
