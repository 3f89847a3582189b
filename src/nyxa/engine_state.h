// What an engine keeps from run to run.
#pragma once

#include "nyxa/denoise/denoiser.h"
#include "plexo/plexo.h"

namespace nyxe {

struct Engine {
    bool use_plexo = false; // the GPU is ready to merge
    plexo_param plexo;
    int ai_workmode = 0; // as DSKMG_Param has it; 0 without a denoiser
    Denoiser denoiser;
};

} // namespace nyxe
