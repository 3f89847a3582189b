// Factors of 8-bit layers.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <stdexcept>

namespace nyxe::tools {

// A factor as a whole number and a shift to the right.
struct FixedPoint {
    std::int32_t multiplier;
    std::uint32_t shift = 0;

    explicit FixedPoint(double factor) {
        while (factor < 1 << 30 && shift < 62) {
            factor *= 2;
            ++shift;
        }
        if (shift == 0) throw std::runtime_error("the ranges of two layers differ too much for bytes");
        multiplier = static_cast<std::int32_t>(std::min(std::nearbyint(factor), 2147483647.));
    }
};

} // namespace nyxe::tools
