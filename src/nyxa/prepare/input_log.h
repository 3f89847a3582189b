// Writes what a run was given to the log.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

void param_log(const std::vector<_tag_RAWImage>& frames, const DSKMG_Param& param, const OvlxImage& output);

} // namespace nyxe
