// Model images may come from files, and the engine runs them in place: before it follows a reference, this pass has
// seen that it leads to an object of the right kind, that no two objects overlap, and that the memory plan fits.
#pragma once

#include <cstdint>

#include "engine/core/records.h"

namespace nyxe::engine {

// Also puts the free space at the image's end in order. kNetInvalid for a damaged image.
std::uint32_t check_image(KelN_Net& net);

} // namespace nyxe::engine
