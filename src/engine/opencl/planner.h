// The memory plan of a GPU net: blocks that tensors share one after the other.
#pragma once

#include "engine/core/catalogue.h"

namespace nyxe::engine {

// Without a map a tensor's `block` is its place among the blocks, from 1 on, and a block is described by a tensor
// record: its type, and in its shape the width, the height and, as channels, the number of planes. With one, `block` is
// the place in the map of where the number of its block stands, from 0 on, and a block's extents are those of its
// storage.
struct KelN_CL_MemPlanner {
    std::uint32_t class_word;
    KelN_U32Array map;
    KelN_U32Array blocks;
};
static_assert(sizeof(KelN_CL_MemPlanner) == 28);

struct KelN_CL_MappedBlock {
    std::uint32_t reserved[2];
    KelN_Tensor description;
};
static_assert(offsetof(KelN_CL_MappedBlock, description) == 8);

// Plans the tensors of a net that is being built. False when its image has no room left.
bool plan_gpu_memory(KelN_Net& net);

} // namespace nyxe::engine
