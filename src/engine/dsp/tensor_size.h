// How much memory an input or output takes in the layout that the caller chose.
#pragma once

#include <cstdint>

#include "qubo/qubo.h"

namespace nyxe::engine {

// Elements of one batch, padding included; 0 for a layout that cannot travel. Neither ever exceeds kTooLarge.
std::uint64_t batch_elements(const KelN_RemoteTensorDesc& tensor);
std::uint64_t tensor_bytes(const KelN_RemoteTensorDesc& tensor);

} // namespace nyxe::engine
