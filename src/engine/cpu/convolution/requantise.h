// Sums of bytes become bytes again.
#pragma once

#include <type_traits>

#include "engine/cpu/convolution/tile.h"

namespace nyxe::engine::NYXE_VECTORS {

// How a channel's sums become bytes. Sums that are far outside are cut first, so that 32 bits hold what comes out.
NYXE_INLINE Scale scale_of(const ByteSweep& sweep, int channel) {
    const OutputScale& by = sweep.out_scale;
    const int at = by.per_channel ? channel : 0;
    constexpr std::int32_t kLeast = -2147483647 - 1, kMost = 2147483647;
    Scale scale{kLeast, kMost, false, by.multipliers[at], static_cast<std::int32_t>(by.shifts[at]), 0};
    const std::int64_t step = std::int64_t{1} << (scale.shift < 54 ? scale.shift : 54);
    scale.offset = step / 2 + step * by.out_zero;
    scale.shrinks = scale.shift < 54 && scale.multiplier > 0 && scale.multiplier <= step / 4;
    if (scale.multiplier > 0 && scale.shift < 54) {
        const std::int64_t low = -scale.offset / scale.multiplier - 1;
        const std::int64_t high = (256 * step - scale.offset) / scale.multiplier + 1;
        if (low > kLeast) scale.low = static_cast<std::int32_t>(low);
        if (high < kMost) scale.high = static_cast<std::int32_t>(high);
    }
    return scale;
}

// Any multiplier and shift, one of sixteen values at a time.
[[gnu::noinline]] void store_exactly(const Scale& by, int out_zero, const Ints* sums, std::uint8_t* to) {
    alignas(64) std::int32_t single[16];
    for (int v = 0; v < 16 / kLanes; ++v) store(single + v * kLanes, sums[v]);
    const std::uint64_t half = by.shift > 0 ? std::uint64_t{1} << (by.shift - 1) : 0;
    for (int i = 0; i < 16; ++i) {
        const auto product = static_cast<std::uint64_t>(std::int64_t{single[i]} * by.multiplier) + half;
        const std::int64_t value = (static_cast<std::int64_t>(product) >> by.shift) + out_zero;
        to[i] = static_cast<std::uint8_t>(value < 0 ? 0 : value > 255 ? 255 : value);
    }
}

// Up to 16 bytes, without a loop: two pieces that may overlap.
NYXE_INLINE void copy_few(const std::uint8_t* from, int count, std::uint8_t* to) {
    const auto ends = [&](auto size) {
        std::memcpy(to, from, size);
        std::memcpy(to + count - size, from + count - size, size);
    };
    if (count >= 8) return ends(std::integral_constant<std::size_t, 8>{});
    if (count >= 4) return ends(std::integral_constant<std::size_t, 4>{});
    if (count >= 2) return ends(std::integral_constant<std::size_t, 2>{});
    if (count == 1) *to = *from;
}

// Sixteen sums.
NYXE_INLINE void store_scaled(const ByteSweep& sweep, const Scale& by, const Ints* sums, std::uint8_t* to) {
    constexpr int kVectors = 16 / kLanes;
    if (by.multiplier <= 0 || by.shift >= 54) return store_exactly(by, sweep.out_scale.out_zero, sums, to);
    const Ints low = all(by.low), high = all(by.high);
    Ints values[kVectors];
    for (int v = 0; v < kVectors; ++v) values[v] = scale(by.shrinks ? sums[v] : clamp(sums[v], low, high), by);
    store_bytes(values, to);
}

// A row of a channel's sums. `windows` are the sums of the input alone, or null.
struct SumRow {
    const ByteSweep& sweep;
    const Scale& by;
    int weight_zero;
    const std::int32_t* sums;
    const std::int32_t* windows;

    // Sixteen of them.
    NYXE_INLINE void store(int at, std::uint8_t* to) const {
        Ints values[16 / kLanes];
        for (int v = 0; v < 16 / kLanes; ++v) {
            values[v] = load(sums + at + v * kLanes);
            if (windows == nullptr) continue;
            values[v] = add_multiple(values[v], all(128 - weight_zero), load(windows + at + v * kLanes));
        }
        store_scaled(sweep, by, values, to);
    }
};

// Sixteen sums more than `count` must be readable.
void requantise(const SumRow& row, int count, int step, std::uint8_t* to) {
    if (step == 1 && count >= 16) {
        for (int at = 0; at < count - 16; at += 16) row.store(at, to + at);
        return row.store(count - 16, to + count - 16);
    }
    alignas(16) std::uint8_t bytes[16];
    for (int at = 0; at < count; at += 16) {
        const int left = least(16, count - at);
        row.store(at, bytes);
        if (step == 1) {
            copy_few(bytes, left, to + at);
        } else {
            for (int i = 0; i < left; ++i) to[(at + i) * step] = bytes[i];
        }
    }
}

// Two channels whose bytes alternate.
void requantise_pairs(const SumRow& first, const SumRow& second, int count, std::uint8_t* to) {
    alignas(16) std::uint8_t one[16], other[16], pairs[32];
    for (int at = 0; at < count; at += 16) {
        first.store(at, one);
        second.store(at, other);
        const int left = count - at;
        alternate(one, other, left >= 16 ? to + 2 * at : pairs);
        for (int i = 0; left < 16 && i < 2 * left; ++i) to[2 * at + i] = pairs[i];
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
