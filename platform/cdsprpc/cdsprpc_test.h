// What tests may ask of the FastRPC stand-in.
#pragma once

#include <functional>

#include "cdsprpc/cdsprpc.h"
#include "fault.h"

namespace platform {

Fault& rpc_fault(); // strikes rpcmem_alloc
long live_rpc_blocks();
long live_rpc_registrations();

Fault& remote_fault(); // strikes remote_handle_open and remote_handle_invoke
long live_remote_handles();

// Sees every call that the signal processor has answered, and may damage the reply. An empty one ends it.
void watch_remote_calls(std::function<void(std::uint32_t call, RemoteBuffer* buffers)> watcher);

} // namespace platform
