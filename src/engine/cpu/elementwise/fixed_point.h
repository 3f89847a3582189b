// Arithmetic of bytes that stand for real numbers: real = scale x (byte - zero point). Models carry ratios of scales as
// integers with a number of fractional bits.
#pragma once

#include <algorithm>
#include <cstdint>

#include "engine/core/grid.h"
#include "engine/core/records.h"

namespace nyxe::engine {

inline constexpr std::uint32_t kMostFractionBits = 61; // sums of bytes times multipliers fit 64 bits beside them

// Halves are rounded up.
template <class Integer> Integer without_fraction(Integer value, std::uint32_t bits) {
    return bits == 0 ? value : (value + (Integer{1} << (bits - 1))) >> bits;
}

template <class Integer> std::uint8_t to_byte(Integer value) {
    return static_cast<std::uint8_t>(std::clamp<Integer>(value, 0, 255));
}

// Samples of pictures stand for themselves. Fractions are cut off; what is no number gives 255.
inline std::uint8_t to_sample(float value) {
    return value <= 0 ? 0 : value < 255 ? static_cast<std::uint8_t>(value) : 255;
}

inline std::int32_t zero_point(const KelN_Tensor& tensor) { return tensor.zero_point & 255; }

// out = f(in) for bytes. There are only 256 of them, so any curve costs a look-up.
template <class F> void map_bytes(const Grid<std::uint8_t>& out, const Grid<const std::uint8_t>& in, const F& f) {
    std::uint8_t table[256];
    bool changes = false;
    for (int q = 0; q < 256; ++q) {
        table[q] = f(q);
        changes |= table[q] != q;
    }
    if (changes) {
        map(
            out, [&](std::uint8_t q) { return table[q]; }, in);
    } else if (out.data != in.data) {
        map(
            out, [](std::uint8_t q) { return q; }, in);
    }
}

} // namespace nyxe::engine
