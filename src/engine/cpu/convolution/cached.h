// The environment of convolutions whose weights stand in an order of their own, and which work in the net's one scratch
// tensor.
#pragma once

#include "engine/layers/convolution.h"

namespace nyxe::engine {

struct KelN_ConvCachedOptEnv {
    std::uint32_t class_word;
    std::uint32_t scratch;
    std::uint32_t scratch_size; // what the net's scratch tensor has no room for
    std::uint32_t reserved[7];
};
static_assert(sizeof(KelN_ConvCachedOptEnv) == 40);

std::uint32_t mf_KelN_Conv_Cached_Opt_OpEnv_Setup(const OperatorCall& call);
std::uint32_t mf_KelN_Conv_Cached_Opt_OpEnv_Run(const OperatorCall& call);
std::uint64_t cached_scratch(const LayerCall& call);

// Bytes that the net's scratch tensor must have for this layer, by its weights' order; 0: no kernel serves it.
std::uint64_t cached_capacity(const LayerCall& call);

} // namespace nyxe::engine
