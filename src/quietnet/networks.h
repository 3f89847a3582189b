// The trained network, part of the library's constant data.
#pragma once

#include <cstdint>
#include <span>

namespace nyxe::quietnet {

constexpr std::uint32_t kModelIndex = 11; // the one that there is

// For the tensor processor.
std::span<const std::uint8_t> network();

// The same network for the neural engine.
struct EngineModel {
    std::span<const std::uint8_t> model, weights;
};
EngineModel gpu_model();
EngineModel cpu_model();

} // namespace nyxe::quietnet
