/*
 * Binds the ids of two detection operators to their run functions and offers them as one family.
 */
#include "engine/cpu/detection/detection.h"

namespace nyxe::engine {
namespace {

constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 378, .run = mf_KelN_PriorBox_OpEnv_Run},
    {.id = 379, .object_size = 44, .run = mf_KelN_DetectionOutput_OpEnv_Run},
};

} // namespace

constinit const OperatorFamily kDetectionCpu{kOperators};

} // namespace nyxe::engine
