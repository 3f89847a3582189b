// What an engine keeps from run to run.
#pragma once

#include "import/plexo.h"

namespace nyxe {

struct Engine {
    bool use_plexo = false; // the GPU is ready to merge
    plexo_param plexo;
};

} // namespace nyxe
