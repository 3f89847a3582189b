// Operators that join tensors along an axis, and cut them.
#pragma once

#include <cstdint>

#include "engine/core/operators.h"

namespace nyxe::engine {

std::uint32_t mf_KelN_Concat_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_ShuffleChannelConcat_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_Slice_OpEnv_Run(const OperatorCall& call);

} // namespace nyxe::engine
