// How strongly to sharpen, by the detail around a sample and its brightness. Levels have 12 bits.
#pragma once

#include <array>
#include <cstdint>

namespace nyxe::vanto {

constexpr int kSharpenLevels = 4096;

struct SharpenTables {
    using Strengths =
        std::array<std::uint8_t, 128>; // by detail; 128 adds a sample's whole difference to its surroundings

    explicit SharpenTables(int sharpness);

    Strengths inner; // for the middle of the frame: rises within about 15 steps of detail
    Strengths outer; // for its border: rises within about 60
    std::array<std::uint8_t, kSharpenLevels> bright_bonus;  // added in bright places that show little detail
    std::array<std::uint8_t, kSharpenLevels> detail_factor; // noise grows with brightness, so detail counts for less
};

} // namespace nyxe::vanto
