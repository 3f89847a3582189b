// The image kernels and the task pool that the modules share.
#pragma once

#include "kinetta/images.h"
#include "kinetta/thread_pool.h"
#include "nyxe/nyxe.h"

namespace nyxe {

const ModuleVersionInfo* kinetta_GetVersion();

} // namespace nyxe
