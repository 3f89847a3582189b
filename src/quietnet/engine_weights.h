// The tensor processor's blob and the neural engine's weights are the same numbers, so the library carries only the
// blob.
#pragma once

#include <cstdint>
#include <span>

#include "engine/owned_net.h"

namespace nyxe::quietnet {

// The weights that belong to a model image, taken from a blob. Empty when the two do not fit each other, or when memory
// ran out. The model is still to be created.
OwnedNet::Memory engine_weights(const OwnedNet::Memory& model, std::span<const std::uint8_t> blob);

} // namespace nyxe::quietnet
