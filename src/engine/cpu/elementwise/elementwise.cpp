/*
 * Binds the numeric ids of the elementwise operators to their run functions in one constant table
 * and offers it as a single operator family. The runs come from the header, so the table holds no
 * logic; ids 131 and 870 share the run of Eltwise.
 */
#include "engine/cpu/elementwise/elementwise.h"

namespace nyxe::engine {
namespace {

// Sorted by id, with no id twice; a new entry should keep both.
constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 111, .run = mf_KelN_ReLU_OpEnv_Run},
    {.id = 131, .object_size = 40, .run = mf_KelN_Eltwise_OpEnv_Run},
    {.id = 257, .object_size = 4, .run = mf_KelN_PReLU_OpEnv_Run},
    {.id = 258, .object_size = 4, .run = mf_KelN_Sigmoid_OpEnv_Run},
    {.id = 261, .object_size = 40, .run = mf_KelN_ReLU6_OpEnv_Run},
    {.id = 408, .object_size = 40, .run = mf_KelN_Scale_OpEnv_Run},
    {.id = 616, .run = mf_KelN_TanH_OpEnv_Run},
    {.id = 621, .run = mf_KelN_HardSwish_OpEnv_Run},
    {.id = 622, .object_size = 40, .run = mf_KelN_Clamp_OpEnv_Run},
    {.id = 623, .run = mf_KelN_EqualSelect_OpEnv_Run},
    {.id = 624, .run = mf_KelN_Axpy_OpEnv_Run},
    {.id = 702, .run = mf_KelN_FixPoint_OpEnv_Run},
    {.id = 703, .run = mf_KelN_UnfixPoint_OpEnv_Run},
    {.id = 828, .run = mf_KelN_Dequantize_OpEnv_Run},
    {.id = 870, .object_size = 40, .run = mf_KelN_Eltwise_OpEnv_Run}, // 5-D tensors
    {.id = 976, .run = mf_KelN_HardSigmoid_OpEnv_Run},
};

} // namespace

constinit const OperatorFamily kElementwiseCpu{kOperators};

} // namespace nyxe::engine
