// What tests may ask of the memory stand-in.
#pragma once

#include "fault.h"

namespace platform {

Fault& memory_fault(); // strikes OstMemAlloc and OstMemMgrCreate
long live_memory_blocks();
long live_memory_managers();

} // namespace platform
