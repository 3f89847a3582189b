// The chip maker's part of ION: allocation, mapping and the caches.
#pragma once

#include <cstddef>
#include <cstdint>

#include <sys/types.h>

enum IonCacheSync : std::uint32_t { kIonInvalidate = 1, kIonFlush = 2 };

struct IonCacheRequest {
    std::uint32_t command = 0;
    std::uint32_t reserved = 0;
    std::uint32_t handle;
    std::uint32_t reserved2 = 0;
    std::uint64_t address;
    std::uint32_t bytes;
    std::uint32_t sync;
};
static_assert(sizeof(IonCacheRequest) == 32);

extern "C" {

int mt_ion_open(const char* name);

// Flags: 3 for memory that the processor caches.
int ion_alloc_mm(int client, std::size_t bytes, std::size_t alignment, unsigned flags, int* handle);

// As mmap and munmap.
void* ion_mmap(int client, void* address, std::size_t bytes, int protection, int flags, int share, off_t offset);
int ion_munmap(int client, void* address, std::size_t bytes);
int ion_share_close(int client, int share);
int ion_custom_ioctl(int client, unsigned command, void* request);
}
