// The blocks of memory behind both ION libraries.
#pragma once

#include <cstddef>

namespace platform {

// A handle above 0, or 0 when no memory is left.
int make_ion_block(std::size_t bytes);
void count_ion_mapping(int change);

} // namespace platform
