// The convolution layer's environment: what all its kernels share.
#pragma once

#include "engine/layers/convolution.h"

namespace nyxe::engine {

struct KelN_ConvOpEnv {
    std::uint32_t class_word;
    std::uint32_t scratch;
    std::uint32_t multipliers, shifts; // layers quantised by channel: their constants
    std::uint32_t scratch_size;
    std::uint32_t reserved[5];
};
static_assert(sizeof(KelN_ConvOpEnv) == 40);

std::uint32_t mf_KelN_Conv_OpEnv_Setup(const OperatorCall& call);
std::uint32_t mf_KelN_Conv_OpEnv_Run(const OperatorCall& call);
std::uint64_t convolution_scratch(const LayerCall& call);

} // namespace nyxe::engine
