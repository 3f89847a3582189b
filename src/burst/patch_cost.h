// Sums of squared differences between square pieces of two luminance images. The loops have fixed sizes and 16-bit
// differences, which compilers turn into multiply-add instructions.
#pragma once

#include <cstdint>

#include "base/view.h"

namespace nyxe::burst {

using Luminance = View<const std::int16_t>;

template <int Size>
std::int64_t squared_difference(const Luminance& a, int ax, int ay, const Luminance& b, int bx, int by) {
    std::int64_t sum = 0;
    for (int y = 0; y < Size; ++y) {
        const std::int16_t* p = a.row(ay + y) + ax;
        const std::int16_t* q = b.row(by + y) + bx;
        std::int32_t row = 0; // at most 64 x 1023 x 1023
        for (int x = 0; x < Size; ++x) {
            const auto difference = static_cast<std::int16_t>(p[x] - q[x]);
            row += difference * difference;
        }
        sum += row;
    }
    return sum;
}

} // namespace nyxe::burst
