// Single-shot detectors: the boxes that a network measures its finds against, and the finds themselves.
#pragma once

#include <cstdint>

#include "engine/core/operators.h"

namespace nyxe::engine {

std::uint32_t mf_KelN_PriorBox_OpEnv_Run(const OperatorCall& call);
std::uint32_t mf_KelN_DetectionOutput_OpEnv_Run(const OperatorCall& call);

} // namespace nyxe::engine
