#include "engine/cpu/convolution/convolution.h"

namespace nyxe {
namespace {

constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 109,
     .object_size = sizeof(KelN_ConvOpEnv),
     .setup = mf_KelN_Conv_OpEnv_Setup,
     .run = mf_KelN_Conv_OpEnv_Run,
     .scratch_bytes = convolution_scratch,
     .scratch_size_word = offsetof(KelN_ConvOpEnv, scratch_size) / 4},
};

} // namespace

constinit const OperatorFamily kConvolutionCpu{kOperators};

} // namespace nyxe
