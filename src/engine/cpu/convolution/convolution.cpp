/*
 * Lists the CPU environments of the convolution family, so that a class id leads to its setup, run
 * and scratch functions. The functions themselves live in the included headers' sources; a new
 * environment needs a row here.
 */
#include "engine/cpu/convolution/convolution.h"
#include "engine/cpu/convolution/cached.h"
#include "engine/cpu/convolution/convolution_3d.h"
#include "engine/cpu/convolution/deconvolution.h"
#include "engine/cpu/convolution/inner_product.h"

namespace nyxe::engine {
namespace {

// The scratch size word counts in 32-bit words, not bytes: in KelN_ConvOpEnv four words precede
// scratch_size, so it is 4. Fields left out of a row keep their defaults.
constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 109,
     .object_size = sizeof(KelN_ConvOpEnv),
     .setup = mf_KelN_Conv_OpEnv_Setup,
     .run = mf_KelN_Conv_OpEnv_Run,
     .scratch_bytes = convolution_scratch,
     .scratch_size_word = offsetof(KelN_ConvOpEnv, scratch_size) / 4},
    {.id = 132,
     .object_size = sizeof(KelN_DeConvOpEnv),
     .setup = mf_KelN_DeConv_OpEnv_Setup,
     .run = mf_KelN_DeConv_FLOAT_OpEnv_KnlSlide,
     .scratch_bytes = deconvolution_scratch,
     .scratch_size_word = offsetof(KelN_DeConvOpEnv, scratch_size) / 4},
    {.id = 133,
     .setup = mf_KelN_InnerProduct_OpEnv_Setup,
     .run = mf_KelN_InnerProduct_OpEnv_Run,
     .scratch_bytes = inner_product_scratch},
    {.id = 879,
     .object_size = sizeof(KelN_ConvCachedOptEnv),
     .setup = mf_KelN_Conv_Cached_Opt_OpEnv_Setup,
     .run = mf_KelN_Conv_Cached_Opt_OpEnv_Run,
     .scratch_bytes = cached_scratch},
    {.id = 867,
     .object_size = 40,
     .setup = mf_KelN_Conv3D_OpEnv_Setup,
     .run = mf_KelN_Conv3D_FL_forward,
     .scratch_bytes = convolution_3d_scratch},
};

} // namespace

// Constant initialisation makes the table usable before any dynamic initialiser runs.
constinit const OperatorFamily kConvolutionCpu{kOperators};

} // namespace nyxe::engine
