// The work groups of a layer's kernels. They depend on the device alone, and change nothing but the speed.
#pragma once

#include "engine/core/operators.h"
#include "ocl/ocl_env.h"

namespace nyxe::engine {

// Measures which groups every layer of a created net is fastest with, and notes them in its image. That may be stored
// once the net was destroyed: nets made of it run with these groups. Takes many runs; outputs hold nothing of use then.
std::uint32_t qubo_ocl_tune(KelN_Net& net);

// Those of a kernel whose items do not need each other.
ocl::WorkSize local_size(const LayerCall& call, ocl::WorkSize global);

} // namespace nyxe::engine
