// What the engine and its two algorithms on the VPU tell each other.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "engine/core/result.h"

namespace nyxe::engine {

inline constexpr const char* kVpuLoad = "vpu_lib_qubo_load";
inline constexpr const char* kVpuForward = "vpu_lib_qubo_forward";

inline constexpr std::uint32_t kVpuMostBuffers = 8; // of inputs, and as many of outputs

enum KelN_VpuPort : std::uint32_t {
    kVpuNet = 0, // and the two after it
    kVpuExtra = 3,
    kVpuRecord = 5,
    kVpuInputs = 6,
    kVpuOutputs = 14
};

struct KelN_VpuBufferRef {
    std::uint64_t share = 0;
    const void* address = nullptr;
    std::uint32_t size = 0;
    std::uint32_t reserved = 0;
};
static_assert(sizeof(KelN_VpuBufferRef) == 24);

using KelN_VpuNetRefs = std::array<KelN_VpuBufferRef, 3>; // model image, weights, workspace

struct KelN_VpuLoadParam {
    KelN_VpuNetRefs net;
    std::uint32_t result = kNetNoVpu; // of no use to either side
};
static_assert(sizeof(KelN_VpuLoadParam) == 80);

// Lies in shared memory while the VPU runs the net. It leaves the descriptors at 0.
struct KelN_VpuRunRecord {
    KelN_VpuNetRefs net;
    KelN_VpuBufferRef inputs[kVpuMostBuffers], outputs[kVpuMostBuffers];
    KelN_VpuBufferRef extra; // no net of ours has one
    std::uint32_t input_count = 0, output_count = 0;
    std::uint32_t result = kNetNoVpu; // until the algorithm writes another
    std::uint32_t reserved2 = 0;
};
static_assert(sizeof(KelN_VpuRunRecord) == 496 && offsetof(KelN_VpuRunRecord, input_count) == 480);

// Either record also goes along as the request's property block, which ends with room of the library's own.
template <class Record> struct KelN_VpuProperties {
    Record record;
    std::uint8_t reserved[16] = {};
};
static_assert(sizeof(KelN_VpuProperties<KelN_VpuLoadParam>) == 96);
static_assert(sizeof(KelN_VpuProperties<KelN_VpuRunRecord>) == 512);

} // namespace nyxe::engine
