// Masks in three values: nobody (0), unsure (127), somebody (255).
#pragma once

#include <cstdint>

#include "base/view.h"

namespace nyxe::partis {

// What lies above `high` surely is somebody, and what is not above `low` nobody. The doubt then grows by `erode` pixels
// into people and by `dilate` pixels out of them.
struct TrimapLimits {
    int high, low, erode, dilate;
};

// Both planes are tight and of one size.
void PARTIS_MakeTrimap(View<const std::uint8_t> mask, View<std::uint8_t> trimap, const TrimapLimits& limits);

inline constexpr std::uint8_t kUnsure = 127;

} // namespace nyxe::partis
