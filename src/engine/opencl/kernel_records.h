// The records that kernels take as arguments, as their sources declare them.
#pragma once

namespace nyxe::engine::gpu {

#include "kernels/engine/launch.h"

} // namespace nyxe::engine::gpu
