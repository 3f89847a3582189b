// The widest vectors that a source file is compiled for, 32 bits a lane. The files that include this are built once for
// every processor and once for newer ones, so everything here and in them stands in a namespace of its own, and nothing
// of the standard library's templates is used: the linker would keep a single copy for all processors.
#pragma once

#include <cstddef>
#include <cstdint>

#if defined(__aarch64__)
#include <arm_neon.h>
#else
#include <immintrin.h>
#endif

#if defined(__AVX512VNNI__)
#define NYXE_VECTORS vectors_512
#elif defined(__ARM_FEATURE_DOTPROD)
#define NYXE_VECTORS vectors_dot
#else
#define NYXE_VECTORS vectors_base
#endif

namespace nyxe::NYXE_VECTORS {

// Arithmetic on bytes. Units are what one lane holds of a position's input: four bytes, or two as 16-bit numbers.
#if defined(__AVX512VNNI__)

using Floats = __m512;
using Ints = __m512i;
inline constexpr int kLanes = 16, kAccumulators = 24;
inline constexpr __mmask16 kAll = 0xffff; // GCC 12 takes the plain forms of some for reads of unset variables
inline Floats load(const float* from) { return _mm512_loadu_ps(from); }
inline Ints load(const std::int32_t* from) { return _mm512_loadu_si512(from); }
inline Floats all(float value) { return _mm512_set1_ps(value); }
inline Ints all(std::int32_t value) { return _mm512_set1_epi32(value); }
inline void store(float* to, Floats value) { _mm512_storeu_ps(to, value); }
inline void store(std::int32_t* to, Ints value) { _mm512_storeu_si512(to, value); }
inline Floats multiply(Floats a, Floats b) { return _mm512_mul_ps(a, b); }
inline Floats add_product(Floats sum, Floats a, Floats b) { return _mm512_fmadd_ps(a, b, sum); }
inline Floats larger(Floats a, Floats b) { return _mm512_add_ps(_mm512_maskz_max_ps(kAll, b, a), _mm512_setzero_ps()); }
inline Floats smaller(Floats a, Floats b) { return _mm512_maskz_min_ps(kAll, b, a); }
inline Floats scale_negative(Floats a, Floats slope) {
    return _mm512_mask_mul_ps(a, _mm512_cmp_ps_mask(a, _mm512_setzero_ps(), _CMP_LE_OS), a, slope);
}
inline Floats even(Floats a, Floats b) {
    const Ints places = _mm512_set_epi32(30, 28, 26, 24, 22, 20, 18, 16, 14, 12, 10, 8, 6, 4, 2, 0);
    return _mm512_permutex2var_ps(a, places, b);
}
inline Floats odd(Floats a, Floats b) {
    const Ints places = _mm512_set_epi32(31, 29, 27, 25, 23, 21, 19, 17, 15, 13, 11, 9, 7, 5, 3, 1);
    return _mm512_permutex2var_ps(a, places, b);
}
// The lanes of two vectors in turn: the first half of them, or the second.
template <int kFirst> inline Floats alternate(Floats a, Floats b) {
    const Ints steps = _mm512_set_epi32(23, 7, 22, 6, 21, 5, 20, 4, 19, 3, 18, 2, 17, 1, 16, 0);
    return _mm512_permutex2var_ps(a, _mm512_add_epi32(steps, _mm512_set1_epi32(kFirst)), b);
}
inline Floats first_pairs(Floats a, Floats b) { return alternate<0>(a, b); }
inline Floats last_pairs(Floats a, Floats b) { return alternate<8>(a, b); }
// The even lanes of one and the odd ones of the other.
inline Floats mix(Floats evens, Floats odds) { return _mm512_mask_blend_ps(0xaaaa, evens, odds); }
inline Floats add(Floats a, Floats b) { return _mm512_add_ps(a, b); }
inline Floats subtract(Floats a, Floats b) { return _mm512_sub_ps(a, b); }
inline constexpr int kUnitBytes = 4;
inline constexpr bool kSignedInput = false;
inline Ints add_product(Ints sum, Ints input, Ints weights) { return _mm512_dpbusd_epi32(sum, input, weights); }

#elif defined(__AVX2__)

using Floats = __m256;
using Ints = __m256i;
inline constexpr int kLanes = 8, kAccumulators = 12;
inline Floats load(const float* from) { return _mm256_loadu_ps(from); }
inline Ints load(const std::int32_t* from) { return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from)); }
inline Floats all(float value) { return _mm256_set1_ps(value); }
inline Ints all(std::int32_t value) { return _mm256_set1_epi32(value); }
inline void store(float* to, Floats value) { _mm256_storeu_ps(to, value); }
inline void store(std::int32_t* to, Ints value) { _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), value); }
inline Floats multiply(Floats a, Floats b) { return _mm256_mul_ps(a, b); }
inline Floats add_product(Floats sum, Floats a, Floats b) { return _mm256_fmadd_ps(a, b, sum); }
inline Floats larger(Floats a, Floats b) { return _mm256_add_ps(_mm256_max_ps(b, a), _mm256_setzero_ps()); }
inline Floats smaller(Floats a, Floats b) { return _mm256_min_ps(b, a); }
inline Floats scale_negative(Floats a, Floats slope) {
    return _mm256_blendv_ps(a, _mm256_mul_ps(a, slope), _mm256_cmp_ps(a, _mm256_setzero_ps(), _CMP_LE_OS));
}
template <int kPicked> inline Floats every_other(Floats a, Floats b) {
    const __m256d picked = _mm256_castps_pd(_mm256_shuffle_ps(a, b, kPicked)); // pairs of a, b, a, b
    return _mm256_castpd_ps(_mm256_permute4x64_pd(picked, 0b11011000));
}
inline Floats even(Floats a, Floats b) { return every_other<0b10001000>(a, b); }
inline Floats odd(Floats a, Floats b) { return every_other<0b11011101>(a, b); }
// The lanes of two vectors in turn: the first half of them, or the second.
inline Floats first_pairs(Floats a, Floats b) {
    return _mm256_permute2f128_ps(_mm256_unpacklo_ps(a, b), _mm256_unpackhi_ps(a, b), 0x20);
}
inline Floats last_pairs(Floats a, Floats b) {
    return _mm256_permute2f128_ps(_mm256_unpacklo_ps(a, b), _mm256_unpackhi_ps(a, b), 0x31);
}
// The even lanes of one and the odd ones of the other.
inline Floats mix(Floats evens, Floats odds) { return _mm256_blend_ps(evens, odds, 0xaa); }
inline Floats add(Floats a, Floats b) { return _mm256_add_ps(a, b); }
inline Floats subtract(Floats a, Floats b) { return _mm256_sub_ps(a, b); }
inline constexpr int kUnitBytes = 2;
inline constexpr bool kSignedInput = false;
inline Ints add_product(Ints sum, Ints input, Ints weights) {
    return _mm256_add_epi32(sum, _mm256_madd_epi16(input, weights));
}

#elif defined(__aarch64__)

using Floats = float32x4_t;
using Ints = int32x4_t;
inline constexpr int kLanes = 4, kAccumulators = 24;
inline Floats load(const float* from) { return vld1q_f32(from); }
inline Ints load(const std::int32_t* from) { return vld1q_s32(from); }
inline Floats all(float value) { return vdupq_n_f32(value); }
inline Ints all(std::int32_t value) { return vdupq_n_s32(value); }
inline void store(float* to, Floats value) { vst1q_f32(to, value); }
inline void store(std::int32_t* to, Ints value) { vst1q_s32(to, value); }
inline Floats multiply(Floats a, Floats b) { return vmulq_f32(a, b); }
inline Floats add_product(Floats sum, Floats a, Floats b) { return vfmaq_f32(sum, a, b); }
inline Floats larger(Floats a, Floats b) { return vmaxq_f32(a, b); }
inline Floats smaller(Floats a, Floats b) { return vminq_f32(a, b); }
inline Floats scale_negative(Floats a, Floats slope) {
    return vbslq_f32(vcleq_f32(a, vdupq_n_f32(0)), vmulq_f32(a, slope), a);
}
inline Floats even(Floats a, Floats b) { return vuzp1q_f32(a, b); }
inline Floats odd(Floats a, Floats b) { return vuzp2q_f32(a, b); }
inline Floats first_pairs(Floats a, Floats b) { return vzip1q_f32(a, b); }
inline Floats last_pairs(Floats a, Floats b) { return vzip2q_f32(a, b); }
inline Floats mix(Floats evens, Floats odds) {
    const uint32x4_t odd_lanes = {0, ~0U, 0, ~0U};
    return vbslq_f32(odd_lanes, odds, evens);
}
inline Floats add(Floats a, Floats b) { return vaddq_f32(a, b); }
inline Floats subtract(Floats a, Floats b) { return vsubq_f32(a, b); }
#if defined(__ARM_FEATURE_DOTPROD)
inline constexpr int kUnitBytes = 4;
inline constexpr bool kSignedInput = true; // input less 128, as the instruction wants both sides signed
inline Ints add_product(Ints sum, Ints input, Ints weights) {
    return vdotq_s32(sum, vreinterpretq_s8_s32(input), vreinterpretq_s8_s32(weights));
}
#else
inline constexpr int kUnitBytes = 2;
inline constexpr bool kSignedInput = false;
inline Ints add_product(Ints sum, Ints input, Ints weights) {
    const int16x8_t x = vreinterpretq_s16_s32(input), w = vreinterpretq_s16_s32(weights);
    return vaddq_s32(sum, vpaddq_s32(vmull_s16(vget_low_s16(x), vget_low_s16(w)), vmull_high_s16(x, w)));
}
#endif

#else
#error "Vectors for this processor are missing"
#endif

// Sixteen bytes of a row, at a stride of one or two.
#if defined(__aarch64__)
using Bytes = uint8x16_t;
template <int kStride> inline Bytes take(const std::uint8_t* from) {
    return kStride == 1 ? vld1q_u8(from) : vuzp1q_u8(vld1q_u8(from), vld1q_u8(from + 16));
}
#else
using Bytes = __m128i;
template <int kStride> inline Bytes take(const std::uint8_t* from) {
    const auto load16 = [&](int at) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + at)); };
    if constexpr (kStride == 1) return load16(0);
    const __m128i low = _mm_set1_epi16(255);
    return _mm_packus_epi16(_mm_and_si128(load16(0), low), _mm_and_si128(load16(16), low));
}
#endif

// Units from the bytes of their lanes.
#if defined(__ARM_FEATURE_DOTPROD)
inline void join(const Bytes* lanes, std::int32_t* to) {
    const uint8x16_t flip = vdupq_n_u8(0x80);
    const uint8x16x4_t flipped = {veorq_u8(lanes[0], flip), veorq_u8(lanes[1], flip), veorq_u8(lanes[2], flip),
                                  veorq_u8(lanes[3], flip)};
    vst4q_u8(reinterpret_cast<std::uint8_t*>(to), flipped);
}
#elif defined(__aarch64__)
inline void join(const Bytes* lanes, std::int32_t* to) {
    auto* halves = reinterpret_cast<std::uint16_t*>(to);
    vst2q_u16(halves, uint16x8x2_t{vmovl_u8(vget_low_u8(lanes[0])), vmovl_u8(vget_low_u8(lanes[1]))});
    vst2q_u16(halves + 16, uint16x8x2_t{vmovl_high_u8(lanes[0]), vmovl_high_u8(lanes[1])});
}
#else
inline void join(const Bytes* lanes, std::int32_t* to) {
    auto* vectors = reinterpret_cast<__m128i*>(to);
    const __m128i low = _mm_unpacklo_epi8(lanes[0], lanes[1]), high = _mm_unpackhi_epi8(lanes[0], lanes[1]);
    __m128i next_low = _mm_setzero_si128(), next_high = next_low;
    if constexpr (kUnitBytes == 4) {
        next_low = _mm_unpacklo_epi8(lanes[2], lanes[3]);
        next_high = _mm_unpackhi_epi8(lanes[2], lanes[3]);
        _mm_storeu_si128(vectors, _mm_unpacklo_epi16(low, next_low));
        _mm_storeu_si128(vectors + 1, _mm_unpackhi_epi16(low, next_low));
        _mm_storeu_si128(vectors + 2, _mm_unpacklo_epi16(high, next_high));
        _mm_storeu_si128(vectors + 3, _mm_unpackhi_epi16(high, next_high));
    } else {
        _mm_storeu_si128(vectors, _mm_unpacklo_epi8(low, next_low));
        _mm_storeu_si128(vectors + 1, _mm_unpackhi_epi8(low, next_low));
        _mm_storeu_si128(vectors + 2, _mm_unpacklo_epi8(high, next_low));
        _mm_storeu_si128(vectors + 3, _mm_unpackhi_epi8(high, next_low));
    }
}
#endif

// Sums to output values, as in OutputScale. store_bytes cuts sixteen of them to 0 to 255.
struct Scale {
    std::int32_t low, high; // what lies outside gives the same byte as these do
    bool shrinks;           // to less than half, so that 32 bits hold what comes of any sum
    std::int32_t multiplier, shift;
    std::int64_t offset; // half of a step, and the zero point
};

#if defined(__AVX512VNNI__)
inline Ints clamp(Ints sums, Ints low, Ints high) {
    return _mm512_maskz_min_epi32(kAll, _mm512_maskz_max_epi32(kAll, sums, low), high);
}
inline Ints scale(Ints sums, const Scale& by) {
    const Ints factor = all(by.multiplier), offset = _mm512_set1_epi64(by.offset);
    const auto product = [&](Ints half) {
        return _mm512_add_epi64(_mm512_maskz_mul_epi32(0xff, half, factor), offset);
    };
    const Ints evens = _mm512_maskz_sra_epi64(0xff, product(sums), _mm_cvtsi32_si128(by.shift));
    Ints odds = product(_mm512_maskz_srli_epi64(0xff, sums, 32)); // they end in the upper halves
    if (by.shift >= 32) {
        odds = _mm512_maskz_sra_epi64(0xff, odds, _mm_cvtsi32_si128(by.shift - 32));
    } else {
        odds = _mm512_maskz_sll_epi64(0xff, odds, _mm_cvtsi32_si128(32 - by.shift));
    }
    return _mm512_mask_blend_epi32(0xaaaa, evens, odds);
}
inline void store_bytes(const Ints* values, std::uint8_t* to) {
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
        return _mm256_sub_epi64(_mm256_xor_si256(_mm256_srl_epi64(sum, shift), sign), sign);
    };
    return _mm256_blend_epi32(product(sums), _mm256_slli_epi64(product(_mm256_srli_epi64(sums, 32)), 32), 0xaa);
}
inline void store_bytes(const Ints* values, std::uint8_t* to) {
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
        return vmovn_s64(vshlq_s64(vaddq_s64(vmull_s32(half, factor), offset), shift));
    };
    return vcombine_s32(product(vget_low_s32(sums)), product(vget_high_s32(sums)));
}
inline void store_bytes(const Ints* values, std::uint8_t* to) {
    const int16x8_t first = vcombine_s16(vqmovn_s32(values[0]), vqmovn_s32(values[1]));
    const int16x8_t second = vcombine_s16(vqmovn_s32(values[2]), vqmovn_s32(values[3]));
    vst1q_u8(to, vcombine_u8(vqmovun_s16(first), vqmovun_s16(second)));
}
inline Ints add_multiple(Ints sums, Ints factor, Ints values) { return vmlaq_s32(sums, factor, values); }
#endif

// Four neighbouring bytes from each of sixteen places on.
#if defined(__aarch64__)
inline void slide(const std::uint8_t* from, std::int32_t* to) {
    const uint8x16_t places = {0, 1, 2, 3, 1, 2, 3, 4, 2, 3, 4, 5, 3, 4, 5, 6}, flip = vdupq_n_u8(0x80);
    for (int i = 0; i < 4; ++i) {
        const uint8x16_t units = vqtbl1q_u8(vld1q_u8(from + 4 * i), places);
        vst1q_u8(reinterpret_cast<std::uint8_t*>(to + 4 * i), veorq_u8(units, flip));
    }
}
#else
inline void slide(const std::uint8_t* from, std::int32_t* to) {
    const __m128i places = _mm_setr_epi8(0, 1, 2, 3, 1, 2, 3, 4, 2, 3, 4, 5, 3, 4, 5, 6);
    for (int i = 0; i < 4; ++i) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + 4 * i));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to + 4 * i), _mm_shuffle_epi8(bytes, places));
    }
}
#endif

// Calls step(0) to step(kCount - 1) without a loop. Compilers keep small arrays in registers only if every index is
// known early, and loops are unrolled late.
template <int kCount, class Step> [[gnu::always_inline]] inline void repeat(const Step& step) {
    if constexpr (kCount > 0) {
        repeat<kCount - 1>(step);
        step(kCount - 1);
    }
}
#define NYXE_STEP(index) [&](int index) __attribute__((always_inline))

// Keeps a value that several sums take in its register. GCC would load it from memory again for each of them.
template <class Vector> [[gnu::always_inline]] inline Vector held(Vector value) {
#if defined(__aarch64__)
    asm("" : "+w"(value));
#else
    asm("" : "+v"(value));
#endif
    return value;
}

} // namespace nyxe::NYXE_VECTORS
