// How strongly to sharpen, by the detail around a sample and its brightness. Levels have 12 bits.
#pragma once

#include <array>
#include <cstdint>

namespace nyxe {

// What a camera team tunes. Positions in the Bayer cell count in raster order.
struct SharpenTuning {
    int sharpLevel = 0;     // 0 to 107
    int baseSharpLevel = 0; // the same for the strongest edges
    int knee = 92;          // the detail at which the strength has become the one of the strongest edges, to 128;
                            // 0 leaves only that one
    std::array<float, 4> wbGain = {1, 1, 1, 1};
    std::array<int, 4> blackLevel = {0, 0, 0, 0};
    std::array<int, 4> whiteLevel = {4095, 4095, 4095, 4095};
    int toneWeight = 92;     // how much of the tone level counts
    int toneLevel = 64;      // in percent: how much the picture is going to be brightened later
    int darkLevel = 0;       // takes false colours out of the deepest shadows, from 1 to 100
    bool edgeFalloff = true; // faint detail is sharpened less towards the frame's border, where the lens adds noise
};

namespace vanto {

constexpr int kSharpenLevels = 4096;

struct SharpenTables {
    // By detail; 128 adds a sample's whole difference from its surroundings.
    using Strengths = std::array<std::uint8_t, 128>;

    // `green` is a position of that colour.
    SharpenTables(const SharpenTuning& tuning, int green);

    Strengths inner; // for the middle of the frame: rises within about 15 steps of detail
    Strengths outer; // for its border: rises within about 60
    std::array<std::uint8_t, kSharpenLevels> detail_factor; // noise grows with brightness, so detail counts for less
    std::array<std::uint16_t, kSharpenLevels> gain;         // of 1024, in bright places that show little detail
    std::array<std::uint16_t, kSharpenLevels> gray;         // the share of gray in dark places, of 1024
};

} // namespace vanto
} // namespace nyxe
