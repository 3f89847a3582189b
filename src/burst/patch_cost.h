// Sums of squared differences between square pieces of two luminance images of 10 bits.
#pragma once

#include <array>
#include <cstdint>

#include <opencv2/core/hal/intrin.hpp>

#include "base/view.h"

namespace nyxe::burst {

using Luminance = View<const std::int16_t>;

// In vectors: compilers unroll loops of fixed size and then find none.
template <int Size>
std::int64_t squared_difference(const Luminance& a, int ax, int ay, const Luminance& b, int bx, int by) {
    static_assert(Size % 8 == 0 && Size <= 64); // all squares together fit into 32 bits
    cv::v_int32x4 sums = cv::v_setzero_s32();
    for (int y = 0; y < Size; ++y) {
        const std::int16_t* p = a.row(ay + y) + ax;
        const std::int16_t* q = b.row(by + y) + bx;
        for (int x = 0; x < Size; x += 8) {
            const cv::v_int16x8 difference = cv::v_sub_wrap(cv::v_load(p + x), cv::v_load(q + x));
            sums = cv::v_dotprod_fast(difference, difference, sums);
        }
    }
    return cv::v_reduce_sum(cv::v_reinterpret_as_u32(sums));
}

// Sums of products of one such piece and `Count` others that begin next to each other.
template <int Size, int Count>
std::array<std::int64_t, Count> products(const Luminance& a, int ax, int ay, const Luminance& b, int bx, int by) {
    std::array<cv::v_int32x4, Count> sums;
    for (cv::v_int32x4& sum : sums) sum = cv::v_setzero_s32();
    for (int y = 0; y < Size; ++y) {
        const std::int16_t* p = a.row(ay + y) + ax;
        const std::int16_t* q = b.row(by + y) + bx;
        for (int x = 0; x < Size; x += 8) {
            const cv::v_int16x8 own = cv::v_load(p + x);
            for (int i = 0; i < Count; ++i) sums[i] = cv::v_dotprod_fast(own, cv::v_load(q + x + i), sums[i]);
        }
    }
    std::array<std::int64_t, Count> result;
    for (int i = 0; i < Count; ++i) result[i] = cv::v_reduce_sum(cv::v_reinterpret_as_u32(sums[i]));
    return result;
}

} // namespace nyxe::burst
