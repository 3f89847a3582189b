// What tests may ask of the VPU's stand-in.
#pragma once

#include <cstdint>

#include "fault.h"

namespace platform {

Fault& vpu_fault(); // strikes every call that can fail; a wait that fails does so after the algorithm has run
long live_vpu_objects();

// The size that the last algorithm was told for its model image.
std::uint32_t vpu_image_bytes();

} // namespace platform
