// The chip maker's library for its vision processor, the VPU. Its objects are called by the places of their virtual
// functions: the reserved ones hold those that we have no use for.
#pragma once

#include <cstddef>
#include <cstdint>

// A buffer of shared memory on one of the ports that an algorithm reads and writes.
struct KelN_VpuPortBuffer {
    std::uint32_t planes = 1;
    std::uint32_t share;
    std::uint32_t reserved = 0;
    std::uint32_t bytes, capacity;
    std::uint32_t reserved2[8] = {};
    std::uint32_t offset = 0;
    std::uint32_t plane_bytes;
    std::uint32_t reserved3 = 1;
    std::uint32_t port;
};
static_assert(sizeof(KelN_VpuPortBuffer) == 68);

// The defaults leave all to the library.
struct KelN_VpuRequestOptions {
    std::uint8_t core = 0xFF;
    std::uint8_t power = 100;
    std::uint32_t reserved = 0;
    std::uint64_t reserved2 = 0;
    std::uint8_t reserved3 = 0xFF;
    std::int32_t reserved4 = -1;
    std::uint16_t reserved5 = 0;
};
static_assert(offsetof(KelN_VpuRequestOptions, reserved5) == 24);

// The library's version. Chip makers do not say in which numbers.
int getVPUVersion();

class VpuAlgorithm;

class VpuRequest {
public:
    virtual void reserved0() = 0;
    virtual void reserved1() = 0;
    virtual void reserved2() = 0;
    virtual void attach(const KelN_VpuPortBuffer& buffer) = 0;
    virtual bool set_properties(const void* block, std::size_t bytes) = 0;
    virtual bool set_options(const KelN_VpuRequestOptions& options) = 0;

protected:
    ~VpuRequest() = default;
};

class VpuStream {
public:
    static VpuStream* createInstance(); // null: the VPU cannot be had

    virtual VpuAlgorithm* find_algorithm(const char* name) = 0;
    virtual VpuRequest* obtain_request(VpuAlgorithm* algorithm, int flags) = 0;
    virtual void return_request(VpuRequest* request) = 0;
    virtual void reserved3() = 0;
    virtual void reserved4() = 0;
    virtual void reserved5() = 0;
    virtual void reserved6() = 0;
    virtual void reserved7() = 0;
    virtual void reserved8() = 0;
    virtual void reserved9() = 0;
    virtual void reserved10() = 0;
    virtual bool submit(VpuRequest* request, int flags) = 0;
    virtual bool wait(VpuRequest* request) = 0;
    virtual void reserved13() = 0;
    virtual void reserved14() = 0;
    virtual void reserved15() = 0;
    virtual void reserved16() = 0;
    virtual void reserved17() = 0;
    virtual void end() = 0; // the stream is gone then

protected:
    ~VpuStream() = default;
};
