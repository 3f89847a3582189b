// The runs of this family's operators.
#pragma once

#include <cstdint>

#include "engine/core/operators.h"

namespace nyxe::engine {

// All the runs share one signature, because their addresses go into the .run member of
// KelN_OpEnvClass. The returned number is a status, and the tensors, constants and layer record
// are reached through the call.
std::uint32_t mf_KelN_ReLU_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_ReLU6_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_PReLU_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_Clamp_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_Sigmoid_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_TanH_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_HardSwish_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_HardSigmoid_OpEnv_Run(const OperatorCall& call);

// This one run serves two ids, 131 and 870.
std::uint32_t mf_KelN_Eltwise_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_Axpy_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_Scale_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_EqualSelect_OpEnv_Run(const OperatorCall& call);

// These change the representation of numbers, so their input and output may differ in type.
std::uint32_t mf_KelN_Dequantize_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_FixPoint_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_UnfixPoint_OpEnv_Run(const OperatorCall& call);

} // namespace nyxe::engine
