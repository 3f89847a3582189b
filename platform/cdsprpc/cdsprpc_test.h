// What tests may ask of the FastRPC stand-in.
#pragma once

#include "fault.h"

namespace platform {

Fault& rpc_fault(); // strikes rpcmem_alloc
long live_rpc_blocks();
long live_rpc_registrations();

} // namespace platform
