// How the families of models run their networks.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "partis/state.h"

namespace nyxe::partis {

// One network, from the prepared picture to class scores.
std::int32_t PARTIS_RunStep(PARTIS_Engine& engine, const std::uint8_t* prepared, float* scores);

// A coarse and a fine result, joined into the mask.
std::int32_t PARTIS_RunModelType9to15(PARTIS_Engine& engine, const std::uint8_t* prepared, std::uint8_t* mask);

// Pixels that hold the picture's bytes and then a byte of each mask.
Buffer<std::uint8_t> join(const std::uint8_t* picture, std::size_t channels,
                          std::initializer_list<const std::uint8_t*> masks, std::size_t pixels);

// Runs a network on a picture and masks: joined when it has one input, else one by one.
std::int32_t run_with_masks(PARTIS_Net& net, const std::uint8_t* picture,
                            std::initializer_list<const std::uint8_t*> masks, float* scores);

} // namespace nyxe::partis
