// Which samples of a frame the network sees.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/parallel.h"
#include "base/view.h"
#include "quietnet/tiles.h"

namespace nyxe::quietnet {

// Calls fill(y, begin, end) for the samples of `denoised` that belong to a cell. The others keep their noise: those
// before the first red one, those that are left over at the end, and all of a frame without tiles.
template <class Fill>
void fill_covered(View<const std::uint16_t> noisy, std::uint32_t black, View<std::uint16_t> denoised, Shift shift,
                  int tiles, Fill fill) {
    const int width = noisy.width(), height = noisy.height();
    const int right = std::min(shift.x + width / 2 * 2, width), bottom = std::min(shift.y + height / 2 * 2, height);
    parallel_rows(height, width, [&](int y) {
        const bool covered = tiles > 0 && y >= shift.y && y < bottom;
        const int begin = covered ? shift.x : width;
        copy_above(black, noisy.row(y), begin, denoised.row(y));
        if (!covered) return;
        fill(y, begin, right);
        copy_above(black, noisy.row(y) + right, width - right, denoised.row(y) + right);
    });
}

} // namespace nyxe::quietnet
