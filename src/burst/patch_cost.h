// Sums of squared differences between square pieces of two luminance images of 10 bits.
#pragma once

#include <array>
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

// The same for a piece of 8 x 8 and all others that begin up to `Radius` beside (bx, by), row by row.
template <int Radius>
std::array<std::int64_t, (2 * Radius + 1) * (2 * Radius + 1)>
squared_differences_around(const Luminance& a, int ax, int ay, const Luminance& b, int bx, int by) {
    constexpr int kSide = 2 * Radius + 1;
    std::array<cv::v_int32x4, kSide * kSide> sums;
    for (cv::v_int32x4& sum : sums) sum = cv::v_setzero_s32();
    for (int y = 0; y < 8; ++y) {
        const cv::v_int16x8 own = cv::v_load(a.row(ay + y) + ax);
        for (int i = 0; i < kSide; ++i) {
            const std::int16_t* row = b.row(by + y + i - Radius) + bx - Radius;
            for (int j = 0; j < kSide; ++j) {
                const cv::v_int16x8 difference = cv::v_sub_wrap(own, cv::v_load(row + j));
                sums[kSide * i + j] = cv::v_dotprod_fast(difference, difference, sums[kSide * i + j]);
            }
        }
    }
    std::array<std::int64_t, kSide * kSide> result;
    for (int i = 0; i < kSide * kSide; ++i) result[i] = cv::v_reduce_sum(cv::v_reinterpret_as_u32(sums[i]));
    return result;
}

} // namespace nyxe::burst
