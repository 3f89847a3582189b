// The environment of transposed convolutions.
#pragma once

#include "engine/layers/convolution.h"

namespace nyxe::engine {

struct KelN_DeConvOpEnv {
    std::uint32_t class_word;
    std::uint32_t scratch;
    std::uint32_t reserved[6];  // places and sizes that other writers plan apart
    std::uint32_t scratch_size; // 0 in their images
    std::uint32_t reserved2[3];
};
static_assert(sizeof(KelN_DeConvOpEnv) == 48);

std::uint32_t mf_KelN_DeConv_OpEnv_Setup(const OperatorCall& call);
std::uint32_t mf_KelN_DeConv_FLOAT_OpEnv_KnlSlide(const OperatorCall& call);
std::uint64_t deconvolution_scratch(const LayerCall& call);

} // namespace nyxe::engine
