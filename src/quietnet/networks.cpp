#include "quietnet/networks.h"

namespace nyxe::quietnet {

struct Part {
    const std::uint8_t *begin, *end;
    std::span<const std::uint8_t> bytes() const { return {begin, end}; }
};

// Laid into the library by network_data.S.
extern "C" const struct { Part blob, gpu_model, gpu_weights, cpu_model, cpu_weights; } quietnet_network;

std::span<const std::uint8_t> network() { return quietnet_network.blob.bytes(); }
EngineModel gpu_model() { return {quietnet_network.gpu_model.bytes(), quietnet_network.gpu_weights.bytes()}; }
EngineModel cpu_model() { return {quietnet_network.cpu_model.bytes(), quietnet_network.cpu_weights.bytes()}; }

} // namespace nyxe::quietnet
