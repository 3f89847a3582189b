// How an output channel of an 8-bit layer turns its sums into bytes.
#pragma once

#include <algorithm>
#include <cstdint>

namespace nyxe::engine {

struct Requantisation {
    std::int32_t multiplier;
    std::uint32_t shift;
    std::int32_t weight_zero;
    std::uint8_t output_zero;

    std::uint8_t operator()(std::int64_t sum) const {
        const std::int64_t half = shift > 0 ? std::int64_t{1} << (shift - 1) : 0;
        return static_cast<std::uint8_t>(
            std::clamp<std::int64_t>(((sum * multiplier + half) >> shift) + output_zero, 0, 255));
    }
};

} // namespace nyxe::engine
