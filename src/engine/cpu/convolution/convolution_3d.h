// The environment of convolutions in three dimensions.
#pragma once

#include "engine/layers/convolution.h"

namespace nyxe::engine {

std::uint32_t mf_KelN_Conv3D_OpEnv_Setup(const OperatorCall& call);
std::uint32_t mf_KelN_Conv3D_FL_forward(const OperatorCall& call);
std::uint64_t convolution_3d_scratch(const LayerCall& call);

} // namespace nyxe::engine
