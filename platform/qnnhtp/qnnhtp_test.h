// What tests may ask of the tensor-processor stand-in.
#pragma once

#include "fault.h"

namespace platform {

Fault& htp_init_fault();
long live_htp_processes(); // calls of KelHtpInit without their KelHtpUninit

} // namespace platform
