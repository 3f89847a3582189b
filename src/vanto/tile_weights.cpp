#include "vanto/tile_weights.h"

#include <algorithm>
#include <cmath>

namespace nyxe::vanto {

namespace {

constexpr int kColourSamples = kBlock * kBlock; // of one colour in a block
constexpr float kAround = 9 * kColourSamples;   // and in 3 x 3 blocks

void sum_fields(const BlockPlane& blocks, FieldPlane& fields) {
    for (int y = 0; y < kTileFields; ++y) {
        const BlockRow &upper = blocks[kField * y], &lower = blocks[kField * y + 1];
        for (int x = 0; x < kTileFields; ++x)
            fields[y][x] = (upper[kField * x] + upper[kField * x + 1]) + (lower[kField * x] + lower[kField * x + 1]);
    }
}

// The noise that each block of a row has left.
BlockRow noise_of(const FrameTile& tile, int y) {
    BlockRow noise;
    for (int x = 0; x < kTileBlocks; ++x) noise[x] = tile.noise[y * kBlock / kPiece][x * kBlock / kPiece];
    return noise;
}

// How a frame differs from the reference, block by block.
struct Differences {
    std::array<BlockPlane, 4> sums; // of each colour
    BlockPlane excess;              // of their squares over noise, in units of its variance
};

void compare(const FrameTile& reference, const FrameTile& tile, const ExpectedNoise& expected, Differences& out) {
    for (int y = 0; y < kTileBlocks; ++y) {
        float sums[2][kTileSamples];
        float squares[2][kTileSamples];
        for (int odd = 0; odd < 2; ++odd) {
            const int row = kBlockSamples * y + odd;
            for (int x = 0; x < kTileSamples; ++x) {
                const auto a = static_cast<float>(tile.samples[row][x] - reference.samples[row][x]);
                const auto b = static_cast<float>(tile.samples[row + 2][x] - reference.samples[row + 2][x]);
                sums[odd][x] = a + b;
                squares[odd][x] = a * a + b * b;
            }
        }
        BlockRow square_sums{};
        for (int colour = 0; colour < 4; ++colour) {
            const float* sum = sums[colour / 2] + colour % 2;
            const float* square = squares[colour / 2] + colour % 2;
            const BlockRow& variance = expected.colours[colour][y];
            for (int x = 0; x < kTileBlocks; ++x) {
                out.sums[colour][y][x] = sum[kBlockSamples * x] + sum[kBlockSamples * x + 2];
                square_sums[x] += (square[kBlockSamples * x] + square[kBlockSamples * x + 2]) / variance[x];
            }
        }
        const BlockRow noise = noise_of(tile, y);
        for (int x = 0; x < kTileBlocks; ++x) out.excess[y][x] = square_sums[x] / (4 * kColourSamples) - (1 + noise[x]);
    }
}

// What plainly differs, such as the edge of a lamp that lies a little beside, speaks for its own block alone. Around
// lamps, letters and people nothing would be merged otherwise. `alone` gets what each block says.
void separate(Differences& differences, BlockPlane& alone) {
    constexpr float kPlain = 8; // times the noise's variance
    alone = differences.excess;
    for (int y = 0; y < kTileBlocks; ++y)
        for (int x = 0; x < kTileBlocks; ++x) {
            const float told = alone[y][x] < kPlain ? 1.0f : 0.0f;
            differences.excess[y][x] *= told;
            for (BlockPlane& sums : differences.sums) sums[y][x] *= told;
        }
}

// What differs over a wide area, though too faintly to be seen in a few samples: many times its square, in units of the
// noise's variance.
void find_faint(const Differences& differences, const ExpectedNoise& expected, FieldPlane& faint) {
    constexpr float kStrict = 64;                                    // it is seen through noise
    constexpr float kSamples = 9 * kField * kField * kColourSamples; // of one colour in 3 x 3 fields
    constexpr float kNoise = 2 / kSamples;                           // variance of the difference of their means
    constexpr float kSure = 4 + 3 * 2.83f; // what noise adds up to in four colours, hardly ever more
    for (auto& row : faint) row.fill(-kSure * kNoise);
    for (int colour = 0; colour < 4; ++colour) {
        FieldPlane fields, sums;
        sum_fields(differences.sums[colour], fields);
        sum_neighbours(fields, sums);
        for (int y = 0; y < kTileFields; ++y)
            for (int x = 0; x < kTileFields; ++x) {
                const float sure = std::max(std::abs(sums[y][x]) / kSamples - expected.leeway[colour][y][x], 0.0f);
                faint[y][x] += sure * sure / expected.fields[colour][y][x];
            }
    }
    for (auto& row : faint)
        for (float& value : row) value = kStrict * std::max(value, 0.0f);
}

} // namespace

void expect_noise(const FrameTile& reference, const FrameNoise& noise, ExpectedNoise& expected) {
    constexpr float kUnit = kSampleUnit;
    constexpr float kUneven = 0.01f; // lamps flicker, and no two samples are equally sensitive
    for (BlockRow& row : expected.mean) row.fill(0);
    for (int colour = 0; colour < 4; ++colour) {
        BlockPlane sums, signals;
        for (int y = 0; y < kTileBlocks; ++y) {
            const std::int16_t* upper = reference.samples[kBlockSamples * y + colour / 2] + colour % 2;
            const std::int16_t* lower = reference.samples[kBlockSamples * y + colour / 2 + 2] + colour % 2;
            for (int x = 0; x < kTileBlocks; ++x)
                sums[y][x] = static_cast<float>(upper[kBlockSamples * x] + upper[kBlockSamples * x + 2] +
                                                lower[kBlockSamples * x] + lower[kBlockSamples * x + 2]);
        }
        BlockPlane& variances = expected.colours[colour];
        sum_neighbours(sums, variances);
        for (int y = 0; y < kTileBlocks; ++y)
            for (int x = 0; x < kTileBlocks; ++x) {
                const float signal = std::max(variances[y][x] / (kAround * kUnit), 0.0f);
                const float uneven = kUneven * signal;
                const float variance = noise.slope * signal + noise.offset + uneven * uneven;
                signals[y][x] = signal * kUnit;
                variances[y][x] = variance * kUnit * kUnit;
                expected.mean[y][x] += variances[y][x] / 4;
            }
        constexpr float kShare = 1.0f / (kField * kField);
        sum_fields(signals, expected.leeway[colour]);
        sum_fields(variances, expected.fields[colour]);
        for (int y = 0; y < kTileFields; ++y)
            for (int x = 0; x < kTileFields; ++x) {
                expected.fields[colour][y][x] *= kShare;
                expected.leeway[colour][y][x] *= kUneven * kShare;
            }
    }
}

void weigh_tile(const FrameTile& reference, const ExpectedNoise& expected, const FrameTile& tile,
                const Tolerance& tolerance, BlockPlane& weights) {
    constexpr float kClear = 0.8f, kClearAlone = 3; // such an excess halves the weight: fewer samples are less sure
    Differences differences;
    compare(reference, tile, expected, differences);
    BlockPlane alone, around;
    separate(differences, alone);
    sum_neighbours(differences.excess, around);
    FieldPlane faint;
    find_faint(differences, expected, faint);
    const auto counted = [&](float wrong) { return std::max(wrong - tolerance.excused, 0.0f); };
    for (int y = 0; y < kTileBlocks; ++y) {
        const BlockRow noise = noise_of(tile, y);
        for (int x = 0; x < kTileBlocks; ++x) {
            const float detail = std::max(counted(around[y][x] / 9) / kClear, counted(alone[y][x]) / kClearAlone);
            const float square = detail * detail; // little of it is noise, more is none
            const float doubt = std::max(square * square, counted(faint[y / kField][x / kField]));
            weights[y][x] = noise[x] > 0 ? 1 / (noise[x] + tolerance.strict * doubt) : 0;
        }
    }
}

} // namespace nyxe::vanto
