/*
 * Hands out the spans of constant data that the assembler laid into the library, a blob by its
 * index and a model image for GPU or processor.
 */
#include "quietnet/networks.h"

namespace nyxe::quietnet {

struct Part {
    const std::uint8_t *begin, *end;
    std::span<const std::uint8_t> bytes() const { return {begin, end}; }
};

// Laid into the library by network_data.S.
extern "C" const struct {
    // Order and types are the layout of network_data.S; change both together.
    struct {
        std::uint64_t index;
        Part blob;
    } blobs[3];
    Part gpu_model, cpu_model;
} quietnet_networks;

std::span<const std::uint8_t> network(std::uint32_t model_index) {
    for (const auto& [index, blob] : quietnet_networks.blobs)
        if (index == model_index) return blob.bytes();
    return {};
}

std::span<const std::uint8_t> gpu_model() { return quietnet_networks.gpu_model.bytes(); }
std::span<const std::uint8_t> cpu_model() { return quietnet_networks.cpu_model.bytes(); }

} // namespace nyxe::quietnet
