// The algorithms that run on the VPU: those of the neural engine, done by the engine's own runner for processors.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>

#include "vpu/vpu.h"

namespace platform {

// Shared memory as the VPU sees it.
class VpuMemory {
public:
    explicit VpuMemory(const KelN_VpuPortBuffer& buffer);
    VpuMemory(VpuMemory&& other) noexcept;
    ~VpuMemory();

    std::uint8_t* data = nullptr; // null when there is none
    std::uint32_t size = 0;
};

using VpuPorts = std::map<std::uint32_t, VpuMemory>;

} // namespace platform

class VpuAlgorithm {
public:
    const char* name;
    std::size_t properties; // bytes of its property block
    bool (*run)(const platform::VpuPorts& ports);
};

namespace platform {

VpuAlgorithm* find_vpu_algorithm(const char* name);

} // namespace platform
