// Images for the GPU come in two forms. This engine's writer makes the short one: blocks of the memory plan are
// described by themselves, an environment is nothing but its class, constants stand tightly in the order that the
// processor takes, and layers say everything else. In the long form a map leads from tensors to blocks, tensors and
// constants have storage extents, and environments say how their kernels end. What reads the long form stands here.
#pragma once

#include "engine/core/operators.h"
#include "engine/cpu/input_output/host_buffer.h"

namespace nyxe::engine {

// Known by the map of the memory plan.
bool has_long_form(KelN_Net& net);

// The number of a tensor's block, from 1 on; 0: it has none.
std::uint32_t block_number(KelN_Net& net, const KelN_Tensor& tensor);

// In the long form the first three alignments of a tensor are the extents of its storage.
enum StorageExtent { kStorageWidth, kStorageHeight, kStorageDepth };

// Where a constant's elements stand in the weights, and where kernels take them.
struct ConstantPlaces {
    Placement stored, taken;
    std::uint64_t count, end; // elements, and where the last one stored ends; kTooLarge at most
};
ConstantPlaces constant_places(const LayerCall& call, std::uint32_t index);

// Whether the weights' shape is what a convolution's channels ask for. In the short form only their number counts.
bool weights_agree(const LayerCall& call, std::uint32_t inputs, std::uint32_t outputs);

// An environment's record in the long form.
struct LongEnvironment {
    std::uint32_t id, size;
    // Places of fields; 0: there is none, and the layer says it.
    std::uint32_t activation = 0; // a flag, then the bound
    std::uint32_t constants = 0;  // that an activation needs; the last are its slopes
    std::uint32_t padding = 0;    // a flag: whether the border has the layer's type and value, or zeros
};
// Null when there is none.
const LongEnvironment* find_long_environment(std::uint32_t id);
// That of a layer; null when its net has the short form.
const LongEnvironment* find_long_environment(const LayerCall& call);
// Whether a convolution's border has the type and value that the layer names. Else it is zeros.
bool border_counts(const LayerCall& call);

} // namespace nyxe::engine
