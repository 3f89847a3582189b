// What tests may ask of the tensor-processor stand-in.
#pragma once

#include "fault.h"

namespace platform {

Fault& htp_init_fault();
Fault& htp_execute_fault();
void set_htp_idle(bool idle); // networks then hand their input back, for tests of what surrounds them
long live_htp_processes();    // calls of KelHtpInit without their KelHtpUninit
long live_htp_models();

} // namespace platform
