// What tests may ask of the tensor-processor stand-in.
#pragma once

#include "fault.h"

namespace platform {

Fault& htp_init_fault();
Fault& htp_create_fault();
Fault& htp_execute_fault(); // the processor restarts: models that were made before fail from then on

// Models made while this is set hand back what they get, at once: for tests that look at what happens around them.
void set_htp_idle(bool idle);

// While this is set, nothing returns that starts the runtime, makes a model or runs one.
void set_htp_hangs(bool hangs);

long live_htp_processes(); // calls of KelHtpInit without their KelHtpUninit
long live_htp_models();

} // namespace platform
