// The memory plan of a GPU net: blocks that tensors share one after the other.
#pragma once

#include "engine/core/catalogue.h"

namespace nyxe::engine {

// A tensor's `block` is its place among the blocks, from 1 on. A block is described by a tensor record: its type, and
// in its shape the width, the height and, as channels, the number of planes.
struct KelN_CL_MemPlanner {
    std::uint32_t class_word;
    KelN_U32Array reserved;
    KelN_U32Array blocks;
};
static_assert(sizeof(KelN_CL_MemPlanner) == 28);

// Plans the tensors of a net that is being built. False when its image has no room left.
bool plan_gpu_memory(KelN_Net& net);

} // namespace nyxe::engine
