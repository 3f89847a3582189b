// From a camera's picture to the bytes that a network takes.
#pragma once

#include <cstdint>

#include "nyxe/nyxe.h"

namespace nyxe {
struct PARTIS_Engine;
}

namespace nyxe::partis {

enum class ResizeMode : std::uint8_t { kBilinear, kMeans, kAreas };

std::int32_t PARTIS_PrepareInput(const PARTIS_Engine& engine, const OvlxImage& source, const __tag_rect* region,
                                 std::uint32_t angle, std::uint8_t* prepared, ResizeMode mode);

} // namespace nyxe::partis
