/*
 * Lists the operators of this family in a constant table, each with its number and the function
 * that runs it, and offers the table as one object.
 */
#include "engine/cpu/statistics/statistics.h"

namespace nyxe::engine {
namespace {

// The entries stand in ascending order of id.
constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 134, .object_size = 44, .run = mf_KelN_Softmax_OpEnv_Run},
    {.id = 274, .run = mf_KelN_Reduction_OpEnv_Run},
    {.id = 409, .run = mf_KelN_Normalize_OpEnv_Run},
    {.id = 446, .object_size = 44, .run = mf_KelN_MaxSelectNorm_OpEnv_Run},
    {.id = 477, .object_size = 44, .run = mf_KelN_InstanceNorm_OpEnv_Run},
    {.id = 620, .object_size = 40, .run = mf_KelN_MaxSelect_OpEnv_Run},
    {.id = 629, .run = mf_KelN_NormalizeNN_OpEnv_Run},
    {.id = 824, .object_size = 40, .run = mf_KelN_MatMul_OpEnv_Run},
    {.id = 999, .run = mf_KelN_ArgMax_OpEnv_Run},
};

} // namespace

// constinit has it ready before any dynamic initialisation starts.
constinit const OperatorFamily kStatisticsCpu{kOperators};

} // namespace nyxe::engine
