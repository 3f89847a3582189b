// For whoever looks for the layer where two nets begin to differ: writes a tensor of a net on the GPU to a text file,
// an element a line, in the order N, C, D, H, W. Nothing in the engine calls it.
//
// Files are called qubo_ocl_dump/NUMBER_NAME.data, in the working directory; the number counts the process's dumps.
// Slashes in names become underscores. What cannot be written is left out.
#pragma once

#include "engine/core/records.h"

namespace nyxe::engine {

void qubo_ocl_dump(KelN_Net& net, const KelN_Tensor& tensor, const char* name);

} // namespace nyxe::engine
