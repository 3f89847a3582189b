#include "vanto/tile_weights.h"

#include <algorithm>

namespace nyxe::vanto {

namespace {

constexpr int kColourSamples = kBlock * kBlock; // of one colour in a block
constexpr float kAround = 9 * kColourSamples;   // and in 3 x 3 blocks

// Sums over 3 x 3 blocks. At the border the outermost blocks count again.
void sum_neighbours(const BlockPlane& from, BlockPlane& to) {
    BlockPlane rows;
    for (int y = 0; y < kTileBlocks; ++y) {
        const float* row = from[y].data();
        for (int x = 1; x < kTileBlocks - 1; ++x) rows[y][x] = row[x - 1] + row[x] + row[x + 1];
        rows[y][0] = 2 * row[0] + row[1];
        rows[y][kTileBlocks - 1] = 2 * row[kTileBlocks - 1] + row[kTileBlocks - 2];
    }
    for (int y = 0; y < kTileBlocks; ++y) {
        const float* above = rows[std::max(y - 1, 0)].data();
        const float* below = rows[std::min(y + 1, kTileBlocks - 1)].data();
        for (int x = 0; x < kTileBlocks; ++x) to[y][x] = above[x] + rows[y][x] + below[x];
    }
}

// How a frame differs from the reference, block by block.
struct Differences {
    std::array<BlockPlane, 4> sums; // of each colour
    BlockPlane squares;             // in units of the noise's variance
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
        out.squares[y].fill(0);
        for (int colour = 0; colour < 4; ++colour) {
            const float* sum = sums[colour / 2] + colour % 2;
            const float* square = squares[colour / 2] + colour % 2;
            const BlockRow& variance = expected.colours[colour][y];
            for (int x = 0; x < kTileBlocks; ++x) {
                out.sums[colour][y][x] = sum[kBlockSamples * x] + sum[kBlockSamples * x + 2];
                out.squares[y][x] += (square[kBlockSamples * x] + square[kBlockSamples * x + 2]) / variance[x];
            }
        }
    }
}

// The largest difference in the mean of a colour, squared, beyond what noise makes of it.
void find_shades(const Differences& differences, const ExpectedNoise& expected, BlockPlane& shades) {
    constexpr float kNoise = 2 / kAround; // variance of the difference of two means
    for (BlockRow& row : shades) row.fill(0);
    for (int colour = 0; colour < 4; ++colour) {
        BlockPlane sums;
        sum_neighbours(differences.sums[colour], sums);
        for (int y = 0; y < kTileBlocks; ++y)
            for (int x = 0; x < kTileBlocks; ++x) {
                const float mean = sums[y][x] / kAround;
                shades[y][x] = std::max(shades[y][x], mean * mean / expected.colours[colour][y][x] - 4 * kNoise);
            }
    }
}

} // namespace

void expect_noise(const FrameTile& reference, const FrameNoise& noise, ExpectedNoise& expected) {
    constexpr float kUnit = kSampleUnit;
    constexpr float kUneven = 0.01f; // lamps flicker, and no two samples are equally sensitive
    for (BlockRow& row : expected.mean) row.fill(0);
    for (int colour = 0; colour < 4; ++colour) {
        BlockPlane sums;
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
                variances[y][x] = variance * kUnit * kUnit;
                expected.mean[y][x] += variances[y][x] / 4;
            }
    }
}

float faint_difference(const cv::Mat& difference, int col, int row) {
    constexpr float kFaint = 64; // what differs over a wide area is seen through noise
    return kFaint * difference.at<float>(std::clamp(row / kDifferenceCells, 0, difference.rows - 1),
                                         std::clamp(col / kDifferenceCells, 0, difference.cols - 1));
}

void weigh_tile(const FrameTile& reference, const ExpectedNoise& expected, const FrameTile& tile,
                const cv::Mat& difference, int left, int top, const Tolerance& tolerance, BlockPlane& weights) {
    Differences differences;
    compare(reference, tile, expected, differences);
    BlockPlane shades;
    find_shades(differences, expected, shades);
    BlockPlane& squares = weights;
    sum_neighbours(differences.squares, squares);
    for (int y = 0; y < kTileBlocks; ++y) {
        for (int x = 0; x < kTileBlocks; ++x) {
            const float noise = tile.noise[y * kBlock / kPiece][x * kBlock / kPiece];
            const float detail = squares[y][x] / (4 * kAround) - (1 + noise);
            const float wrong =
                std::max({detail, shades[y][x], faint_difference(difference, left + x * kBlock, top + y * kBlock)});
            const float counted = tolerance.strict * std::max(wrong - tolerance.excused, 0.0f);
            weights[y][x] = noise > 0 ? 1 / (noise + counted) : 0;
        }
    }
}

} // namespace nyxe::vanto
