// Turns a packed net of floats into one of bytes.
#pragma once

#include "netrun/net_run.h"

namespace nyxe::tools {

// `ranges` are those of a run on typical data (NetRun::measure). Throws std::runtime_error for a layer that has no form
// for bytes.
PackedNet quantise(const PackedNet& floats, const std::vector<Range>& ranges);

} // namespace nyxe::tools
