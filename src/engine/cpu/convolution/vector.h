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

namespace nyxe::engine::NYXE_VECTORS {

#if defined(__AVX512VNNI__)

// Part: the lanes from a place in a row on that are in it, between 0 and its end. Others are not read and become 0.
using Floats = __m512;
using Ints = __m512i;
inline constexpr int kLanes = 16, kAccumulators = 24;
inline constexpr __mmask16 kAll = 0xffff; // GCC 12 takes the plain forms of some for reads of unset variables
inline Floats load(const float* from) { return _mm512_loadu_ps(from); }
inline Ints load(const std::int32_t* from) { return _mm512_loadu_si512(from); }
using Part = __mmask16;
inline Part part(int place, int end) {
    const Ints lanes = _mm512_set_epi32(15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0);
    return _mm512_cmplt_epu32_mask(_mm512_add_epi32(_mm512_set1_epi32(place), lanes), _mm512_set1_epi32(end));
}
inline Floats load(const float* from, Part part) { return _mm512_maskz_loadu_ps(part, from); }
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

#elif defined(__AVX2__)

using Floats = __m256;
using Ints = __m256i;
inline constexpr int kLanes = 8, kAccumulators = 12;
inline Floats load(const float* from) { return _mm256_loadu_ps(from); }
inline Ints load(const std::int32_t* from) { return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from)); }
using Part = __m256i;
inline Part part(int place, int end) {
    const Ints places = _mm256_add_epi32(_mm256_set1_epi32(place), _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7));
    return _mm256_andnot_si256(_mm256_cmpgt_epi32(_mm256_setzero_si256(), places),
                               _mm256_cmpgt_epi32(_mm256_set1_epi32(end), places));
}
inline Floats load(const float* from, Part part) { return _mm256_maskload_ps(from, part); }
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

#elif defined(__aarch64__)

using Floats = float32x4_t;
using Ints = int32x4_t;
inline constexpr int kLanes = 4, kAccumulators = 24;
inline Floats load(const float* from) { return vld1q_f32(from); }
inline Ints load(const std::int32_t* from) { return vld1q_s32(from); }
struct Part {
    int begin, end;
};
inline Part part(int place, int end) { return {-place, end - place}; }
inline Floats load(const float* from, Part part) {
    float lanes[4];
    for (int i = 0; i < 4; ++i) lanes[i] = i >= part.begin && i < part.end ? from[i] : 0;
    return vld1q_f32(lanes);
}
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

#else
#error "Vectors for this processor are missing"
#endif

// Lanes of whole numbers, and of two with 16 bits each, for plain arithmetic that wraps.
using Words [[gnu::vector_size(4 * kLanes)]] = std::uint32_t;
using Halves [[gnu::vector_size(4 * kLanes)]] = std::uint16_t;
inline Words add(Words a, Words b) { return a + b; }
inline Words subtract(Words a, Words b) { return a - b; }
inline Halves add(Halves a, Halves b) { return a + b; }
inline Halves subtract(Halves a, Halves b) { return a - b; }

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

} // namespace nyxe::engine::NYXE_VECTORS
