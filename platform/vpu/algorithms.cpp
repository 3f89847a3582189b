#include "vpu/algorithms.h"

#include <cstring>
#include <utility>
#include <vector>

#include <sys/mman.h>

#include "engine/core/runner.h"
#include "engine/engine.h"
#include "engine/vpu/records.h"
#include "vpu/vpu_test.h"

namespace platform {

using namespace nyxe;
using namespace nyxe::engine;

namespace {

std::uint32_t g_image_bytes = 0;

const VpuMemory* find(const VpuPorts& ports, std::uint32_t port) {
    const auto found = ports.find(port);
    return found != ports.end() && found->second.data != nullptr ? &found->second : nullptr;
}

std::uint8_t* data(const VpuPorts& ports, std::uint32_t port) {
    const VpuMemory* memory = find(ports, port);
    return memory != nullptr ? memory->data : nullptr;
}

// A copy of the shared image becomes a net of this processor; the image itself stays the caller's.
template <class Work> std::uint32_t with_net(const VpuPorts& ports, Work&& work) {
    const VpuMemory* image = find(ports, kVpuNet);
    const VpuMemory* weights = find(ports, kVpuNet + 1);
    const VpuMemory* workspace = find(ports, kVpuNet + 2);
    if (image == nullptr || weights == nullptr || workspace == nullptr || image->size < sizeof(KelN_Net))
        return kNetNotLoaded;
    g_image_bytes = image->size;
    std::vector<std::uint8_t> copy(image->data, image->data + image->size);
    reinterpret_cast<KelN_Net*>(copy.data())->runner_type = kRunnerCpu;
    KelN_Net* net = nullptr;
    std::uint32_t result =
        qubo_create_net(&net, copy.data(), image->size, weights->data, weights->size, workspace->data, workspace->size);
    if (result != kNetOk) return result;
    result = work(net);
    qubo_net_destroy(net);
    return result;
}

bool load(const VpuPorts& ports) {
    return with_net(ports, [](KelN_Net*) { return std::uint32_t{kNetOk}; }) == kNetOk;
}

bool forward(const VpuPorts& ports) {
    const VpuMemory* memory = find(ports, kVpuRecord);
    if (memory == nullptr || memory->size != sizeof(KelN_VpuRunRecord)) return false;
    auto& record = *reinterpret_cast<KelN_VpuRunRecord*>(memory->data);
    record.result = with_net(ports, [&](KelN_Net* net) {
        for (std::uint32_t i = 0; i < record.input_count; ++i) qubo_set_input_data(net, i, data(ports, kVpuInputs + i));
        for (std::uint32_t i = 0; i < record.output_count; ++i)
            qubo_set_output_data(net, i, data(ports, kVpuOutputs + i));
        return qubo_net_run(net, 0);
    });
    return true;
}

} // namespace

std::uint32_t vpu_image_bytes() { return g_image_bytes; }

VpuMemory::VpuMemory(const KelN_VpuPortBuffer& buffer) : size(buffer.bytes) {
    void* mapping = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, static_cast<int>(buffer.share), 0);
    if (mapping != MAP_FAILED) data = static_cast<std::uint8_t*>(mapping);
}

VpuMemory::VpuMemory(VpuMemory&& other) noexcept : data(std::exchange(other.data, nullptr)), size(other.size) {}

VpuMemory::~VpuMemory() {
    if (data != nullptr) munmap(data, size);
}

VpuAlgorithm* find_vpu_algorithm(const char* name) {
    static VpuAlgorithm algorithms[] = {{kVpuLoad, 96, load}, {kVpuForward, 512, forward}};
    for (VpuAlgorithm& algorithm : algorithms)
        if (std::strcmp(algorithm.name, name) == 0) return &algorithm;
    return nullptr;
}

} // namespace platform
