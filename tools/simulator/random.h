// Random numbers that depend on their place alone, so that rows can be made in any order and on any thread.
#pragma once

#include <cstdint>

namespace nyxe::sim {

// Spreads a counter over all 64 bits.
constexpr std::uint64_t scramble(std::uint64_t value) {
    value += 0x9E3779B97F4A7C15u;
    value = (value ^ (value >> 30)) * 0xBF58476D1CE4E5B9u;
    value = (value ^ (value >> 27)) * 0x94D049BB133111EBu;
    return value ^ (value >> 31);
}

// Evenly spread in 0..1.
constexpr float uniform(std::uint64_t place) { return static_cast<float>(scramble(place) >> 40) * 0x1p-24f; }

// The value of the normal distribution below which (index + 0.5) / 65536 of it lies.
const float* normal_table();

// Four independent normal values of mean 0 and variance 1.
inline void normals(std::uint64_t place, const float* table, float out[4]) {
    const std::uint64_t bits = scramble(place);
    for (int i = 0; i < 4; ++i) out[i] = table[(bits >> (16 * i)) & 0xFFFF];
}

} // namespace nyxe::sim
