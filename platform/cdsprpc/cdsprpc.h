// FastRPC: memory that the processor shares with the signal processor.
#pragma once

#include <cstdint>

extern "C" {

// Page-aligned shared memory, or null.
void* rpcmem_alloc(int heap, std::uint32_t flags, int bytes);
void rpcmem_free(void* block);

// The descriptor of a block of its own, above 0; -1 for any other memory.
int rpcmem_to_fd(void* block);

// Makes a buffer known to the signal processor; the descriptor -1 withdraws it.
void remote_register_buf(void* buffer, int bytes, int fd);
}

enum { kRpcSystemHeap = 25, kRpcDefaultFlags = 1 };
