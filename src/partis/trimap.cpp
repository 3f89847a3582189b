/*
 * Splits a mask into nobody, somebody and unsure by two thresholds, then widens the unsure zone
 * with repeated 3x3 filters.
 */
#include "partis/trimap.h"

#include "kinetta/images.h"
#include "partis/memory.h"

namespace nyxe::partis {

void PARTIS_MakeTrimap(View<const std::uint8_t> mask, View<std::uint8_t> trimap, const TrimapLimits& limits) {
    const int width = mask.width();
    const int height = mask.height();
    const std::size_t pixels = static_cast<std::size_t>(width) * static_cast<std::size_t>(height);
    const auto band = take<std::uint8_t>(pixels, nullptr);
    const auto core = take<std::uint8_t>(pixels, nullptr);
    const auto work = take<std::uint8_t>(pixels, nullptr);
    for (std::size_t i = 0; i < pixels; ++i) {
        // With limits {235, 40, 3, 3}, 240 enters core and band, 100 the band alone, and 40
        // neither.
        core[i] = mask.data()[i] > limits.high ? 255 : 0;
        band[i] = core[i] != 0 || mask.data()[i] > limits.low ? 255 : 0;
    }
    // A 3x3 pass moves an edge by one pixel, so the counts are distances in pixels of this mask.
    for (int i = 0; i < limits.dilate; ++i) kinetta_Dilate3x3(band.data(), band.data(), work.data(), width, height);
    for (int i = 0; i < limits.erode; ++i) kinetta_Erode3x3(core.data(), core.data(), work.data(), width, height);
    for (std::size_t i = 0; i < pixels; ++i) trimap.data()[i] = core[i] != 0 ? 255 : band[i] != 0 ? kUnsure : 0;
}

} // namespace nyxe::partis
