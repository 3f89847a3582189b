// How the stand-in for FastRPC reaches those for the signal processor's own libraries: each exports this function.
#pragma once

#include "cdsprpc/cdsprpc.h"

// As remote_handle_invoke, from the other side.
extern "C" int answer_remote_call(std::uint32_t call, RemoteBuffer* buffers);
