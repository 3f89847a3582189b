// Frames whose reported exposure is not the one that they were taken with.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

// Frames that are as bright as most others although longer or shorter exposures were reported get the report of those.
// `by_exposure` has the same frames in their order. Returns whether there were any.
bool correct_reports(std::vector<_tag_RAWImage>& frames, const std::vector<_tag_RAWImage>& by_exposure);

} // namespace nyxe
