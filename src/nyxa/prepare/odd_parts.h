// Parts of a frame that have another light than the rest. Sensors read row by row: somebody else's flash lights all
// rows from one on, or some of them. A finger hides a corner.
#pragma once

#include <vector>

#include "nyxa/prepare/sight.h"

namespace nyxe {

// What speaks for such a part when the frame is compared with another one, for each place where it may begin: beyond 1
// or below -1 it clearly does. But it may be the other one's.
std::vector<float> signs_of_parts(const Sight& own, const Sight& other, cv::Point moved);

// Whether most of the others say so of the same place.
bool has_odd_part(const std::vector<std::vector<float>>& signs_by_others);

} // namespace nyxe
