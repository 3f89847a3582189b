// The trained networks, part of the library's constant data.
#pragma once

#include <cstdint>
#include <span>

namespace nyxe::quietnet {

// For the tensor processor. Empty for an index that has none. 11 serves every capture; 12 and 40 know the low and the
// high gains alone.
std::span<const std::uint8_t> network(std::uint32_t model_index);

// The same network for the neural engine.
struct EngineModel {
    std::span<const std::uint8_t> model, weights;
};
EngineModel gpu_model(std::uint32_t model_index);
EngineModel cpu_model(std::uint32_t model_index);

} // namespace nyxe::quietnet
