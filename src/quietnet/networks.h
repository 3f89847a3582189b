// The trained networks, part of the library's constant data.
#pragma once

#include <cstdint>
#include <span>

namespace nyxe::quietnet {

// For the tensor processor: 11 serves at all gains, 12 at low ones and 40 at high ones. Empty for any other index.
std::span<const std::uint8_t> network(std::uint32_t model_index);

// Model images for the neural engine, of all the networks. Their weights are those of the blob.
std::span<const std::uint8_t> gpu_model();
std::span<const std::uint8_t> cpu_model();

} // namespace nyxe::quietnet
