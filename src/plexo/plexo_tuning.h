// What one run of the merge knows of its frames.
#pragma once

#include <array>
#include <cstdint>

namespace nyxe {
struct plexo_param;
}

namespace nyxe::plexo {

constexpr int kMaxLevels = 11; // pyramid levels, 0 (the gray image itself) to 10

// The patches of the motion search on one pyramid level, in pixels.
struct PatchGeometry {
    int patch_size;
    int patch_stride;
    int border_size;
    bool searchMode; // true: candidates only spread between patches; false: full search with gradient descent
};

struct plexo_tuning {
    int rows = 0; // of the frame
    int cols = 0;
    int halfRows = 0;
    int halfCols = 0;

    // Colour of each position of the 2 x 2 filter cell, two bits each, position (0, 0) lowest, then (0, 1), (1, 0),
    // (1, 1): 0 blue, 1 green, 2 red. The byte repeats four times.
    std::uint32_t pattern = 0;
    float ispGain = 1;
    float gainDivisor = 1;
    std::array<int, 4> blackLevel = {}; // by position of the cell
    int whiteLevel = 0;
    int mergedBlack = 0; // what the result counts as black

    // Black level to full range, white balance and digital gain in one factor for each position of the cell.
    std::array<float, 4> posGain = {1, 1, 1, 1};

    // Variance of the luminance as a function of its mean: noiseA * mean + noiseB.
    float noiseA = 0;
    float noiseB = 0;

    bool lscEnable = false;
    std::array<const float*, 4> lscPlane = {}; // lens-shading gains by position of the cell, row by row
    int lscCols = 0;
    int lscRows = 0;

    int demosaic = 0;   // 0 PPG, 1 AHD
    bool plain = false; // the merge

    // The motion search covers the levels finestLevel..levels; there is none when levels < finestLevel.
    static constexpr int finestLevel = 1;
    int levels = 0;
    static constexpr int descentIters = 30;

    static constexpr PatchGeometry patches(int level) {
        if (level == 1) return {8, 6, 8, true};
        return {32, 24, 32, false};
    }
};

// False, and logged, when the frames are no RAW frames of 10, 12 or 14 bits.
bool plexo_set_tuning(plexo_tuning& tuning, const plexo_param& param);

// The colour (0 blue, 1 green, 2 red) of the filter cell's position 0..3.
constexpr int colour_at(std::uint32_t pattern, int position) { return static_cast<int>(pattern >> (2 * position)) & 3; }

} // namespace nyxe::plexo
