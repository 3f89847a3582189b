// The environment of inner products: fully connected layers, and matrices that multiply every row of their input.
#pragma once

#include "engine/layers/convolution.h"

namespace nyxe::engine {

std::uint32_t mf_KelN_InnerProduct_OpEnv_Setup(const OperatorCall& call);
std::uint32_t mf_KelN_InnerProduct_OpEnv_Run(const OperatorCall& call);
std::uint64_t inner_product_scratch(const LayerCall& call);

} // namespace nyxe::engine
