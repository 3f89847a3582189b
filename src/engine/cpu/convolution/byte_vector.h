// Arithmetic on bytes. Units are what one lane holds of a position's input: four bytes, or two as 16-bit numbers. See
// vector.h on what must not stand here.
#pragma once

#include "engine/cpu/convolution/vector.h"

namespace nyxe::engine::NYXE_VECTORS {

// Adds the products of two 16-bit numbers a lane.
#if defined(__AVX512VNNI__)
inline Ints add_pairs(Ints sum, Ints input, Ints weights) { return _mm512_dpwssd_epi32(sum, input, weights); }
#elif defined(__AVX2__)
inline Ints add_pairs(Ints sum, Ints input, Ints weights) {
    // Each lane multiplies two signed 16-bit pairs: input (3, 4) with weights (5, -2) adds 7.
    return _mm256_add_epi32(sum, _mm256_madd_epi16(input, weights));
}
#else
inline Ints add_pairs(Ints sum, Ints input, Ints weights) {
    const int16x8_t x = vreinterpretq_s16_s32(input), w = vreinterpretq_s16_s32(weights);
    return vaddq_s32(sum, vpaddq_s32(vmull_s16(vget_low_s16(x), vget_low_s16(w)), vmull_high_s16(x, w)));
}
#endif

// Adds the products of a unit. Transformed kernels need fewer products, but of 16 bits: in two and three dimensions
// they are faster from this many channels on.
#if defined(__AVX512VNNI__)
inline constexpr int kUnitBytes = 4, kTransformFlat = 256, kTransformDeep = 96;
inline constexpr bool kSignedInput = false;
// The input operand is taken as unsigned bytes and the weights as signed ones, so the two can't
// change places.
inline Ints add_product(Ints sum, Ints input, Ints weights) { return _mm512_dpbusd_epi32(sum, input, weights); }
#elif defined(__ARM_FEATURE_DOTPROD)
inline constexpr int kUnitBytes = 4, kTransformFlat = INT32_MAX, kTransformDeep = INT32_MAX;
inline constexpr bool kSignedInput = true; // input less 128, as the instruction wants both sides signed
inline Ints add_product(Ints sum, Ints input, Ints weights) {
    return vdotq_s32(sum, vreinterpretq_s8_s32(input), vreinterpretq_s8_s32(weights));
}
#else
// Bytes stand in 16-bit halves with a zero above them, so 0 to 255 stays positive in a signed
// multiplication.
inline constexpr int kUnitBytes = 2, kTransformFlat = 8, kTransformDeep = 8;
inline constexpr bool kSignedInput = false;
inline Ints add_product(Ints sum, Ints input, Ints weights) { return add_pairs(sum, input, weights); }
#endif

// Sixteen bytes of a row, at a stride of one or two.
#if defined(__aarch64__)
using Bytes = uint8x16_t;
template <int kStride> inline Bytes take(const std::uint8_t* from) {
    // A stride of two reads 32 bytes and keeps those at even places, so the caller must have that
    // many readable.
    return kStride == 1 ? vld1q_u8(from) : vuzp1q_u8(vld1q_u8(from), vld1q_u8(from + 16));
}
#else
using Bytes = __m128i;
template <int kStride> inline Bytes take(const std::uint8_t* from) {
    const auto load16 = [&](int at) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + at)); };
    if constexpr (kStride == 1) return load16(0);
    // Odd bytes are masked off first, as the packing would otherwise take each pair for one number
    // and cut it to 0 or 255.
    const __m128i low = _mm_set1_epi16(255);
    return _mm_packus_epi16(_mm_and_si128(load16(0), low), _mm_and_si128(load16(16), low));
}
#endif

// Units from the bytes of their lanes.
#if defined(__aarch64__)
template <int kUnit> inline void join(const Bytes* lanes, std::int32_t* to) {
    if constexpr (kUnit == 4) {
        // Flipping the top bit is the same as taking off 128 in signed bytes: 130 becomes 2, and 0
        // becomes -128.
        const uint8x16_t flip = vdupq_n_u8(kSignedInput ? 0x80 : 0);
        const uint8x16x4_t flipped = {veorq_u8(lanes[0], flip), veorq_u8(lanes[1], flip), veorq_u8(lanes[2], flip),
                                      veorq_u8(lanes[3], flip)};
        vst4q_u8(reinterpret_cast<std::uint8_t*>(to), flipped);
    } else {
        auto* halves = reinterpret_cast<std::uint16_t*>(to);
        vst2q_u16(halves, uint16x8x2_t{vmovl_u8(vget_low_u8(lanes[0])), vmovl_u8(vget_low_u8(lanes[1]))});
        vst2q_u16(halves + 16, uint16x8x2_t{vmovl_high_u8(lanes[0]), vmovl_high_u8(lanes[1])});
    }
}
#else
template <int kUnit> inline void join(const Bytes* lanes, std::int32_t* to) {
    auto* vectors = reinterpret_cast<__m128i*>(to);
    // Lanes a and b become a0 b0 a1 b1 and so on; a second round with c and d gives a0 b0 c0 d0,
    // one whole unit in 32 bits. Sixteen units, 64 bytes, are written.
    const __m128i low = _mm_unpacklo_epi8(lanes[0], lanes[1]), high = _mm_unpackhi_epi8(lanes[0], lanes[1]);
    __m128i next_low = _mm_setzero_si128(), next_high = next_low;
    if constexpr (kUnit == 4) {
        next_low = _mm_unpacklo_epi8(lanes[2], lanes[3]);
        next_high = _mm_unpackhi_epi8(lanes[2], lanes[3]);
        _mm_storeu_si128(vectors, _mm_unpacklo_epi16(low, next_low));
        _mm_storeu_si128(vectors + 1, _mm_unpackhi_epi16(low, next_low));
        _mm_storeu_si128(vectors + 2, _mm_unpacklo_epi16(high, next_high));
        _mm_storeu_si128(vectors + 3, _mm_unpackhi_epi16(high, next_high));
    } else {
        // next_low is still zero here, so each byte gets a zero above it and becomes a 16-bit
        // number.
        _mm_storeu_si128(vectors, _mm_unpacklo_epi8(low, next_low));
        _mm_storeu_si128(vectors + 1, _mm_unpackhi_epi8(low, next_low));
        _mm_storeu_si128(vectors + 2, _mm_unpacklo_epi8(high, next_low));
        _mm_storeu_si128(vectors + 3, _mm_unpackhi_epi8(high, next_low));
    }
}
#endif

// The bytes of two vectors in turn.
#if defined(__aarch64__)
inline void alternate(const std::uint8_t* a, const std::uint8_t* b, std::uint8_t* to) {
    vst2q_u8(to, uint8x16x2_t{vld1q_u8(a), vld1q_u8(b)});
}
#else
inline void alternate(const std::uint8_t* a, const std::uint8_t* b, std::uint8_t* to) {
    const __m128i evens = take<1>(a), odds = take<1>(b);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm_unpacklo_epi8(evens, odds));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to + 16), _mm_unpackhi_epi8(evens, odds));
}
#endif

// What the lanes take where they are neighbouring columns: as many bytes as a unit has, from each column on.
#if defined(__AVX512VNNI__)
template <int kStride> inline Ints neighbours(const std::uint8_t* from) {
    constexpr int k = kStride;
    // Sixteen columns need 19 bytes at a stride of one but 33 at a stride of two, one more than
    // the shorter load brings. The undefined upper half after the cast isn't picked by quarters,
    // whose highest place is then 5.
    const Ints bytes = k == 1 ? _mm512_castsi256_si512(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(from)))
                              : _mm512_loadu_si512(from);
    // The byte shuffle stays within 16 bytes, so each quarter first gets the 12 bytes that its
    // four columns need: quarter q starts at column 4 * q, which is byte 4 * q * k.
    const Ints quarters = _mm512_set_epi32(0, 3 * k + 2, 3 * k + 1, 3 * k, 0, 2 * k + 2, 2 * k + 1, 2 * k, 0, k + 2,
                                           k + 1, k, 0, 2, 1, 0);
    // At a stride of two the lanes of a quarter take bytes 0 to 3, 2 to 5, 4 to 7 and 6 to 9.
    const Ints places = _mm512_set4_epi32(0x03020100 + 3 * k * 0x01010101, 0x03020100 + 2 * k * 0x01010101,
                                          0x03020100 + k * 0x01010101, 0x03020100);
    return _mm512_shuffle_epi8(_mm512_maskz_permutexvar_epi32(kAll, quarters, bytes), places);
}
#elif defined(__AVX2__)
template <int kStride> inline Ints neighbours(const std::uint8_t* from) {
    const Ints bytes = _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
    // An index with its top bit set gives 0, so each lane becomes byte, 0, byte, 0. A step moves
    // only the two real indices; the last lane at a stride of two takes 14 and 15, the end of what
    // was loaded.
    const int first = static_cast<int>(0x80018000), step = kStride * 0x00010001;
    return _mm256_shuffle_epi8(bytes, _mm256_setr_epi32(first, first + step, first + 2 * step, first + 3 * step,
                                                        first + 4 * step, first + 5 * step, first + 6 * step,
                                                        first + 7 * step));
}
#else
template <int kStride> inline Ints neighbours(const std::uint8_t* from) {
    constexpr std::uint8_t k = kStride;
#if defined(__ARM_FEATURE_DOTPROD)
    const uint8x16_t places = {0,     1,         2,         3,         k,     k + 1,     k + 2,     k + 3,
                               2 * k, 2 * k + 1, 2 * k + 2, 2 * k + 3, 3 * k, 3 * k + 1, 3 * k + 2, 3 * k + 3};
    return vreinterpretq_s32_u8(veorq_u8(vqtbl1q_u8(vld1q_u8(from), places), vdupq_n_u8(0x80)));
#else
    // Index 255 lies outside the table and gives 0, which widens the bytes to 16 bits.
    const uint8x16_t places = {0,     255, 1,         255, k,     255, k + 1,     255,
                               2 * k, 255, 2 * k + 1, 255, 3 * k, 255, 3 * k + 1, 255};
    return vreinterpretq_s32_u8(vqtbl1q_u8(vld1q_u8(from), places));
#endif
}
#endif

// Sums to output values, as in OutputScale. store_bytes cuts sixteen of them to 0 to 255.
struct Scale {
    std::int32_t low, high; // what lies outside gives the same byte as these do
    bool shrinks;           // to less than half, so that 32 bits hold what comes of any sum
    std::int32_t multiplier, shift;
    // A sum becomes (sum * multiplier + offset) >> shift. With multiplier 3, shift 2 and a zero
    // point of 10 the offset is 2 + 40, and a sum of 5 gives 57 >> 2 = 14, which is 3.75 rounded
    // plus 10.
    std::int64_t offset; // half of a step, and the zero point
};

#if defined(__AVX512VNNI__)
inline Ints clamp(Ints sums, Ints low, Ints high) {
    return _mm512_maskz_min_epi32(kAll, _mm512_maskz_max_epi32(kAll, sums, low), high);
}
inline Ints scale(Ints sums, const Scale& by) {
    const Ints factor = all(by.multiplier), offset = _mm512_set1_epi64(by.offset);
    // The multiplication reads only the lower half of each 64 bits, so even and odd lanes go
    // through separately.
    const auto product = [&](Ints half) {
        return _mm512_add_epi64(_mm512_maskz_mul_epi32(0xff, half, factor), offset);
    };
    const Ints evens = _mm512_maskz_srav_epi64(0xff, product(sums), _mm512_set1_epi64(by.shift));
    Ints odds = product(_mm512_maskz_srli_epi64(0xff, sums, 32)); // they end in the upper halves
    // Odd results must end in the upper half: a shift of 40 moves right by 8, one of 20 moves left
    // by 12, and the upper 32 bits are the same as what the full shift would leave in the lower
    // ones.
    if (by.shift >= 32) {
        odds = _mm512_maskz_srav_epi64(0xff, odds, _mm512_set1_epi64(by.shift - 32));
    } else {
        odds = _mm512_maskz_sll_epi64(0xff, odds, _mm_cvtsi32_si128(32 - by.shift));
    }
    return _mm512_mask_blend_epi32(0xaaaa, evens, odds);
}
inline void store_bytes(const Ints* values, std::uint8_t* to) {
    // The narrowing takes its input as unsigned, so -1 would turn into 255 without this.
    const Ints positive = _mm512_maskz_max_epi32(kAll, values[0], _mm512_setzero_si512());
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm512_maskz_cvtusepi32_epi8(kAll, positive));
}
inline Ints add_multiple(Ints sums, Ints factor, Ints values) {
    return _mm512_add_epi32(sums, _mm512_mullo_epi32(factor, values));
}
#elif defined(__AVX2__)
inline Ints clamp(Ints sums, Ints low, Ints high) { return _mm256_min_epi32(_mm256_max_epi32(sums, low), high); }
inline Ints scale(Ints sums, const Scale& by) {
    const Ints factor = all(by.multiplier), offset = _mm256_set1_epi64x(by.offset);
    const __m128i shift = _mm_cvtsi32_si128(by.shift);
    const Ints sign = _mm256_set1_epi64x(std::int64_t{1} << (63 - by.shift)); // there is no signed shift of 64 bits
    const auto product = [&](Ints half) {
        const Ints sum = _mm256_add_epi64(_mm256_mul_epi32(half, factor), offset);
        // The bits come down unsigned, and flipping and subtracting the moved sign bit restores
        // the sign: with a shift of 60, a result of -1 arrives as 15, and (15 ^ 8) - 8 is -1.
        return _mm256_sub_epi64(_mm256_xor_si256(_mm256_srl_epi64(sum, shift), sign), sign);
    };
    return _mm256_blend_epi32(product(sums), _mm256_slli_epi64(product(_mm256_srli_epi64(sums, 32)), 32), 0xaa);
}
inline void store_bytes(const Ints* values, std::uint8_t* to) {
    // The packing works within each 128-bit half and leaves the halves of both vectors in the
    // order 0, 2, 1, 3; the permutation puts them back in order.
    const Ints halves = _mm256_permute4x64_epi64(_mm256_packs_epi32(values[0], values[1]), 0b11011000);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to),
                     _mm_packus_epi16(_mm256_castsi256_si128(halves), _mm256_extracti128_si256(halves, 1)));
}
inline Ints add_multiple(Ints sums, Ints factor, Ints values) {
    return _mm256_add_epi32(sums, _mm256_mullo_epi32(factor, values));
}
#else
inline Ints clamp(Ints sums, Ints low, Ints high) { return vminq_s32(vmaxq_s32(sums, low), high); }
inline Ints scale(Ints sums, const Scale& by) {
    const int32x2_t factor = vdup_n_s32(by.multiplier);
    const int64x2_t offset = vdupq_n_s64(by.offset), shift = vdupq_n_s64(-by.shift);
    const auto product = [&](int32x2_t half) {
        // A negative count shifts right and keeps the sign. The shift rounds down; the half step
        // is already in the offset.
        return vmovn_s64(vshlq_s64(vaddq_s64(vmull_s32(half, factor), offset), shift));
    };
    return vcombine_s32(product(vget_low_s32(sums)), product(vget_high_s32(sums)));
}
inline void store_bytes(const Ints* values, std::uint8_t* to) {
    // Both narrowings saturate, so 300 ends as 255 and -5 as 0 rather than wrapping.
    const int16x8_t first = vcombine_s16(vqmovn_s32(values[0]), vqmovn_s32(values[1]));
    const int16x8_t second = vcombine_s16(vqmovn_s32(values[2]), vqmovn_s32(values[3]));
    vst1q_u8(to, vcombine_u8(vqmovun_s16(first), vqmovun_s16(second)));
}
inline Ints add_multiple(Ints sums, Ints factor, Ints values) { return vmlaq_s32(sums, factor, values); }
#endif

} // namespace nyxe::engine::NYXE_VECTORS
