// Turns a packed net of floats into one of bytes.
#pragma once

#include "netrun/net_run.h"

namespace nyxe::tools {

// `ranges` are those of a run on typical data (NetRun::measure). Layers that have no form for bytes stay in floats,
// between two conversions. Throws std::runtime_error.
PackedNet quantise(const PackedNet& floats, const std::vector<Range>& ranges);

} // namespace nyxe::tools
