// What a node Resize makes of its input's extents.
#pragma once

#include "netpack/graph.h"

namespace nyxe::tools {

struct Resized {
    Dims dims;
    std::vector<double> scales; // of each axis
};

// By its scales or sizes, of which one may be null. `axes` are those that they are given for, or none for all.
// `policy` is empty, or says how sizes keep the proportions of the input. Throws when they do not fit it.
Resized resized(const Dims& in, const Dims& axes, const Array* scales, const Array* sizes, const std::string& policy);

} // namespace nyxe::tools
