// A colour picture back on the sensor's grid.
#pragma once

#include <array>
#include <cstdint>

#include "base/bayer.h"
#include "base/parallel.h"
#include "base/view.h"

namespace nyxe {

// `src` holds B, G and R for each sample of `dst`, which takes the one that its Bayer position sees. Both have even
// sizes.
inline void BGRInvert2bayer(View<const std::uint16_t> src, View<std::uint16_t> dst, int bayer) {
    constexpr std::array<int, 4> kPlace = {2, 1, 1, 0}; // of R, Gr, Gb, B in a pixel of `src`
    const std::array<int, 4> channels = bayer_channels(bayer);
    parallel_rows(dst.height(), dst.width(), [&](int y) {
        const std::uint16_t* even = src.row(y) + kPlace[channels[y % 2 * 2]];
        const std::uint16_t* odd = src.row(y) + 3 + kPlace[channels[y % 2 * 2 + 1]];
        std::uint16_t* out = dst.row(y);
        for (int x = 0; x < dst.width(); x += 2) {
            out[x] = even[3 * x];
            out[x + 1] = odd[3 * x];
        }
    });
}

} // namespace nyxe
