// Sums of squared differences between square pieces of two luminance images of 10 bits.
#pragma once

#include <cstdint>
#include <limits>

#include <opencv2/core/hal/intrin.hpp>

#include "base/view.h"

namespace nyxe::burst {

using Luminance = View<const std::int16_t>;

// In vectors: compilers unroll loops of fixed size and then find none. What reaches `enough` is not measured to the
// end.
template <int Size>
std::int64_t squared_difference(const Luminance& a, int ax, int ay, const Luminance& b, int bx, int by,
                                std::int64_t enough = std::numeric_limits<std::int64_t>::max()) {
    constexpr int kRows = 8;                        // between two looks at the sum
    static_assert(Size % kRows == 0 && Size <= 64); // all squares together fit into 32 bits
    cv::v_int32x4 sums = cv::v_setzero_s32();
    std::int64_t sum = 0;
    for (int top = 0; top < Size && sum < enough; top += kRows) {
        for (int y = top; y < top + kRows; ++y) {
            const std::int16_t* p = a.row(ay + y) + ax;
            const std::int16_t* q = b.row(by + y) + bx;
            for (int x = 0; x < Size; x += 8) {
                const cv::v_int16x8 difference = cv::v_sub_wrap(cv::v_load(p + x), cv::v_load(q + x));
                sums = cv::v_dotprod_fast(difference, difference, sums);
            }
        }
        sum = cv::v_reduce_sum(cv::v_reinterpret_as_u32(sums));
    }
    return sum;
}

} // namespace nyxe::burst
