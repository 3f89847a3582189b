// What tests may ask of the ION stand-ins.
#pragma once

#include "fault.h"

namespace platform {

Fault& ion_fault(); // strikes what allocates, shares, maps and synchronises
long live_ion_blocks();
long live_ion_mappings();

} // namespace platform
