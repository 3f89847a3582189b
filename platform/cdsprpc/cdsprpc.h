// FastRPC: memory that the processor shares with the signal processor, and calls to the libraries there.
#pragma once

#include <cstdint>

// What goes with a call. An empty one is null and 0.
struct RemoteBuffer {
    void* data;
    std::uint64_t bytes;
};

extern "C" {

// Page-aligned shared memory, or null.
void* rpcmem_alloc(int heap, std::uint32_t flags, int bytes);
void rpcmem_free(void* block);

// The descriptor of a block of its own, above 0; -1 for any other memory.
int rpcmem_to_fd(void* block);

// Makes a buffer known to the signal processor; the descriptor -1 withdraws it.
void remote_register_buf(void* buffer, int bytes, int fd);

// Opens a library of the signal processor. 0 means success, here and below.
int remote_handle_open(const char* name, std::uint32_t* handle);
int remote_handle_close(std::uint32_t handle);

// `call` is the number of a method << 24 | buffers that go there << 16 | buffers that come back << 8. The buffers stand
// in this order; one that comes back may be the same memory as one that goes there.
int remote_handle_invoke(std::uint32_t handle, std::uint32_t call, RemoteBuffer* buffers);
}

enum { kRpcSystemHeap = 25, kRpcDefaultFlags = 1 };
