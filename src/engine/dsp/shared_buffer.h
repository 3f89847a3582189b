// Statistics that the signal processor's library computes for the net of another runner.
#pragma once

#include <cstdint>
#include <span>

namespace nyxe::engine {

// Takes them from its reply into an image that was prepared for the GPU. Both have one layout: a header, and for each
// entry two tensors. kNetUnsupported when there is nothing to take; kNetInvalid when an entry does not fit its
// counterpart or leads out of either image: those before it are then taken.
std::uint32_t import_statistics(std::span<std::uint8_t> reply, std::span<std::uint8_t> image);

} // namespace nyxe::engine
