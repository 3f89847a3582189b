// Result codes inside the library, beside those of the public header.
#pragma once

#include "nyxe/nyxe.h"

namespace nyxe {

// The module asked for is not part of this build, or its accelerator is missing on this device.
constexpr int kUnavailable = 90;

// An unexpected failure inside the library; the log says what it was.
constexpr int kInternalError = 91;

// The GPU failed in the middle of a run; what the run wrote is no picture.
constexpr int kGpuFailed = 92;

} // namespace nyxe
