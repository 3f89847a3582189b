// Sums of squared differences between square pieces of two luminance images of 10 bits.
#pragma once

#include <cstdint>

#include "base/neon.h"
#include "base/view.h"

namespace nyxe::burst {

using Luminance = View<const std::int16_t>;

// In vectors: compilers unroll loops of fixed size and then find none.
template <int Size>
std::int64_t squared_difference(const Luminance& a, int ax, int ay, const Luminance& b, int bx, int by) {
    static_assert(Size % 8 == 0 && Size <= 64); // each sum has Size * Size / 8 squares
    int32x4_t sums[2] = {vdupq_n_s32(0), vdupq_n_s32(0)};
    for (int y = 0; y < Size; ++y) {
        const std::int16_t* p = a.row(ay + y) + ax;
        const std::int16_t* q = b.row(by + y) + bx;
        for (int x = 0; x < Size; x += 8) {
            const int16x8_t difference = vsubq_s16(vld1q_s16(p + x), vld1q_s16(q + x));
            const int16x4_t low = vget_low_s16(difference), high = vget_high_s16(difference);
            sums[0] = vmlal_s16(sums[0], low, low);
            sums[1] = vmlal_s16(sums[1], high, high);
        }
    }
    return vaddlvq_s32(sums[0]) + vaddlvq_s32(sums[1]);
}

} // namespace nyxe::burst
