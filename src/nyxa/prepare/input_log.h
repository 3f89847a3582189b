// Writes what a run was given to the log.
#pragma once

#include <vector>

#include "base/records.h"

namespace nyxe {

struct Engine;

void param_log(const void* memory_manager, const Engine* engine, const std::vector<_tag_RAWImage>& frames,
               const DSKMG_Param& param, const OvlxImage& output);

} // namespace nyxe
