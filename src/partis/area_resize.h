// Scales 3-byte pixels by the areas that they cover, with every value rounded toward zero.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nyxe::partis {

// Steps are the bytes from row to row. All sizes are at least 1.
void PARTIS_ResizeArea(const std::uint8_t* source, std::ptrdiff_t source_step, int source_width, int source_height,
                       std::uint8_t* target, std::ptrdiff_t target_step, int target_width, int target_height);

} // namespace nyxe::partis
