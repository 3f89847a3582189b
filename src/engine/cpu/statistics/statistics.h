// The runs of this family's operators.
#pragma once

#include <cstdint>

#include "engine/core/operators.h"

namespace nyxe::engine {

std::uint32_t mf_KelN_Softmax_OpEnv_Run(const OperatorCall& call);
// Writes places as floats or 32-bit integers.
std::uint32_t mf_KelN_ArgMax_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_MaxSelect_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_MaxSelectNorm_OpEnv_Run(const OperatorCall& call);
// Bytes are served only for the mean over planes.
std::uint32_t mf_KelN_Reduction_OpEnv_Run(const OperatorCall& call);
// Accepts floats or bytes and writes floats.
std::uint32_t mf_KelN_Normalize_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_NormalizeNN_OpEnv_Run(const OperatorCall& call);
// Bytes are accepted only without factors and without an activation.
std::uint32_t mf_KelN_InstanceNorm_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_MatMul_OpEnv_Run(const OperatorCall& call);

} // namespace nyxe::engine
