// Eight floats side by side, with the usual operators. For short loops of a fixed length: compilers unroll those first
// and then find nothing to make vectors of.
#pragma once

#include <cstdint>
#include <cstring>

namespace nyxe {

using Lanes8 = float __attribute__((vector_size(32)));

inline Lanes8 load_lanes(const float* from) {
    Lanes8 lanes;
    std::memcpy(&lanes, from, sizeof lanes);
    return lanes;
}

inline void store_lanes(Lanes8 lanes, float* to) { std::memcpy(to, &lanes, sizeof lanes); }

inline void add_lanes(Lanes8 lanes, float* to) { store_lanes(load_lanes(to) + lanes, to); }

// The eight samples from there on.
inline Lanes8 to_lanes(const std::int16_t* from) {
    std::int16_t __attribute__((vector_size(16))) samples;
    std::memcpy(&samples, from, sizeof samples);
    return __builtin_convertvector(samples, Lanes8);
}

// Each lane within these limits.
inline Lanes8 limited(Lanes8 lanes, float least, float most) {
    lanes = lanes > least ? lanes : Lanes8{} + least;
    return lanes < most ? lanes : Lanes8{} + most;
}

} // namespace nyxe
