#include "vanto/tile_merge.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace nyxe {

namespace {

constexpr int kBlockSamples = 2 * kBlock;
constexpr int kColourSamples = kBlock * kBlock; // of one colour in a block

// Sums over 3 x 3 blocks. At the border the outermost blocks count again.
void sum_neighbours(const BlockPlane<float>& from, BlockPlane<float>& to) {
    BlockPlane<float> rows;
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

} // namespace

TileMerger::TileMerger(const Burst& burst, const std::vector<AlignedFrame>& aligned, const MergeStrength& strength,
                       void* memory_manager)
    : burst_(burst), aligned_(aligned), strength_(strength), tiles_(burst.frames.size(), memory_manager),
      work_(1, memory_manager) {}

void TileMerger::read_tiles(int left, int top) {
    for (std::size_t i = 0; i < burst_.frames.size(); ++i) {
        if (static_cast<int>(i) == burst_.reference)
            cut_tile(burst_.frames[i], burst_.scale, left, top, tiles_[i]);
        else
            cut_moved_tile(burst_.frames[i], burst_.scale, aligned_[i].map, left, top, tiles_[i]);
    }
}

// The noise of each colour around a block follows from its mean.
void TileMerger::expect_noise() {
    MergeWork& work = work_[0];
    const FrameTile& tile = tiles_[static_cast<std::size_t>(burst_.reference)];
    constexpr float kUnit = kSampleUnit;
    constexpr float kCount = 9 * kColourSamples * kUnit;
    constexpr float kUneven = 0.01f; // lamps flicker, and no two samples are equally sensitive
    for (auto& row : work.variance) row.fill(0);
    for (int position = 0; position < 4; ++position) {
        BlockPlane<float>& sums = work.sums[position];
        for (int y = 0; y < kTileBlocks; ++y) {
            const std::int16_t* upper = tile.samples[kBlockSamples * y + position / 2] + position % 2;
            const std::int16_t* lower = tile.samples[kBlockSamples * y + position / 2 + 2] + position % 2;
            for (int x = 0; x < kTileBlocks; ++x)
                sums[y][x] = static_cast<float>(upper[4 * x] + upper[4 * x + 2] + lower[4 * x] + lower[4 * x + 2]);
        }
        BlockPlane<float>& precision = work.precision[position];
        sum_neighbours(sums, precision);
        for (int y = 0; y < kTileBlocks; ++y)
            for (int x = 0; x < kTileBlocks; ++x) {
                const float signal = std::max(precision[y][x] / kCount, 0.0f);
                const float variance =
                    (burst_.noise.slope * signal + burst_.noise.offset + kUneven * kUneven * signal * signal) *
                    (kUnit * kUnit);
                work.variance[y][x] += 0.25f * variance;
                precision[y][x] = 1 / variance;
            }
    }
}

void TileMerger::weigh(std::size_t frame, int left, int top) {
    MergeWork& work = work_[0];
    const FrameTile& reference = tiles_[static_cast<std::size_t>(burst_.reference)];
    const FrameTile& tile = tiles_[frame];
    for (int y = 0; y < kTileBlocks; ++y) {
        float sums[2][kTileSamples];
        float squares[2][kTileSamples];
        for (int odd = 0; odd < 2; ++odd) {
            const int row = kBlockSamples * y + odd;
            const std::int16_t* r0 = reference.samples[row];
            const std::int16_t* r1 = reference.samples[row + 2];
            const std::int16_t* f0 = tile.samples[row];
            const std::int16_t* f1 = tile.samples[row + 2];
            for (int x = 0; x < kTileSamples; ++x) {
                const auto a = static_cast<float>(f0[x] - r0[x]);
                const auto b = static_cast<float>(f1[x] - r1[x]);
                sums[odd][x] = a + b;
                squares[odd][x] = a * a + b * b;
            }
        }
        for (int x = 0; x < kTileBlocks; ++x) {
            float all = 0;
            for (int position = 0; position < 4; ++position) {
                const int at = kBlockSamples * x + position % 2;
                work.sums[position][y][x] = sums[position / 2][at] + sums[position / 2][at + 2];
                all += (squares[position / 2][at] + squares[position / 2][at + 2]) * work.precision[position][y][x];
            }
            work.squares[y][x] = all;
        }
    }
    constexpr float kSamples = 9 * 4 * kColourSamples;
    constexpr float kFaint = 64;                             // what differs over a wide area is seen through noise
    constexpr float kSure = 4 * 2 / (9.0f * kColourSamples); // what noise alone makes of a squared mean, and more
    BlockPlane<float>& weights = work.weights[frame];
    sum_neighbours(work.squares, weights);
    BlockPlane<float>& mean = work.squares;
    for (auto& row : work.wide) row.fill(0);
    for (int position = 0; position < 4; ++position) {
        sum_neighbours(work.sums[position], mean);
        const BlockPlane<float>& precision = work.precision[position];
        constexpr float kShare = 1 / (9.0f * kColourSamples);
        for (int y = 0; y < kTileBlocks; ++y)
            for (int x = 0; x < kTileBlocks; ++x)
                work.wide[y][x] =
                    std::max(work.wide[y][x], mean[y][x] * mean[y][x] * (kShare * kShare) * precision[y][x] - kSure);
    }
    const cv::Mat& difference = aligned_[frame].difference;
    for (int y = 0; y < kTileBlocks; ++y) {
        const float* row =
            difference.ptr<float>(std::clamp((top + y * kBlock) / kDifferenceCells, 0, difference.rows - 1));
        for (int x = 0; x < kTileBlocks; ++x) {
            const float noise = tile.noise[y * kBlock / kPiece][x * kBlock / kPiece];
            const float detail = weights[y][x] / kSamples - (1 + noise);
            const float faint = row[std::clamp((left + x * kBlock) / kDifferenceCells, 0, difference.cols - 1)];
            const float wrong = std::max(std::max({detail, work.wide[y][x], kFaint * faint}) - strength_.excused, 0.0f);
            weights[y][x] = noise > 0 ? 1 / (noise + strength_.strict * wrong) : 0;
        }
    }
}

void TileMerger::average() {
    MergeWork& work = work_[0];
    const auto reference = static_cast<std::size_t>(burst_.reference);
    for (int y = 0; y < kTileBlocks; ++y) {
        std::array<float, kTileBlocks>& total = work.total_weight[y];
        std::array<float, kTileBlocks>& noise = work.left_noise[y];
        std::array<float, kTileBlocks>& softness = work.softness[y];
        total.fill(1);
        noise.fill(1);
        softness.fill(0);
        float(*merged)[kTileSamples] = &work.merged[kBlockSamples * y];
        for (int row = 0; row < kBlockSamples; ++row)
            for (int x = 0; x < kTileSamples; ++x)
                merged[row][x] = tiles_[reference].samples[kBlockSamples * y + row][x];
        for (std::size_t i = 0; i < burst_.frames.size(); ++i) {
            if (i == reference) continue;
            const std::array<float, kTileBlocks>& weights = work.weights[i][y];
            const float* share = tiles_[i].noise[y * kBlock / kPiece];
            float spread[kTileSamples];
            for (int x = 0; x < kTileBlocks; ++x) {
                total[x] += weights[x];
                noise[x] += weights[x] * weights[x] * share[x * kBlock / kPiece];
                softness[x] += weights[x] * (1 - share[x * kBlock / kPiece]);
                std::fill_n(spread + kBlockSamples * x, kBlockSamples, weights[x]);
            }
            for (int row = 0; row < kBlockSamples; ++row) {
                const std::int16_t* samples = tiles_[i].samples[kBlockSamples * y + row];
                for (int x = 0; x < kTileSamples; ++x) merged[row][x] += spread[x] * samples[x];
            }
        }
        float spread[kTileSamples];
        for (int x = 0; x < kTileBlocks; ++x) {
            noise[x] /= total[x] * total[x];
            softness[x] /= total[x];
            std::fill_n(spread + kBlockSamples * x, kBlockSamples, 1 / total[x]);
        }
        for (int row = 0; row < kBlockSamples; ++row)
            for (int x = 0; x < kTileSamples; ++x) merged[row][x] *= spread[x];
    }
}

// What noise is left is calmed from the surroundings: each cell is taken apart into its brightness and three
// differences, and each of these moves towards its mean around as far as noise explains that it departs from it.
void TileMerger::mend() {
    MergeWork& work = work_[0];
    for (int y = 0; y < kTileSide; ++y) {
        const float* upper = work.merged[2 * y];
        const float* lower = work.merged[2 * y + 1];
        for (int x = 0; x < kTileSide; ++x) {
            const float a = upper[2 * x] + upper[2 * x + 1];
            const float b = upper[2 * x] - upper[2 * x + 1];
            const float c = lower[2 * x] + lower[2 * x + 1];
            const float d = lower[2 * x] - lower[2 * x + 1];
            work.parts[0][y][x] = 0.5f * (a + c);
            work.parts[1][y][x] = 0.5f * (b + d);
            work.parts[2][y][x] = 0.5f * (a - c);
            work.parts[3][y][x] = 0.5f * (b - d);
        }
    }
    // What is left where all frames count. Other places are calmed down to it.
    const float least = 1 / static_cast<float>(burst_.frames.size());
    constexpr int kReach = 2;
    constexpr float kSoftened = 0.2f; // of fine detail, for each part of its noise that a frame has lost
    constexpr float kCount = (2 * kReach + 1) * (2 * kReach + 1);
    for (auto& part : work.parts) {
        for (int y = kTileMargin; y < kTileSide - kTileMargin; ++y) {
            float sums[kTileSide];
            float squares[kTileSide];
            for (int x = 0; x < kTileSide; ++x) {
                const float a = part[y - 2][x], b = part[y - 1][x], c = part[y][x], d = part[y + 1][x],
                            e = part[y + 2][x];
                sums[x] = (a + b) + (c + d) + e;
                squares[x] = (a * a + b * b) + (c * c + d * d) + e * e;
            }
            float noise[kTileSide];
            float support[kTileSide]; // 1 where all frames count
            float sharpen[kTileSide]; // for what shifting by parts of a cell has softened
            for (int x = 0; x < kTileSide; ++x) {
                const float left = work.left_noise[y / kBlock][x / kBlock];
                noise[x] = left * work.variance[y / kBlock][x / kBlock];
                support[x] = std::min(std::sqrt(least / left), 1.0f);
                sharpen[x] = 1 + kSoftened * work.softness[y / kBlock][x / kBlock];
            }
            // The rows below still need this one as it is.
            float* out = &work.merged[y][0];
            for (int x = kTileMargin; x < kTileSide - kTileMargin; ++x) {
                const float mean = ((sums[x - 2] + sums[x - 1]) + (sums[x] + sums[x + 1]) + sums[x + 2]) / kCount;
                const float square =
                    ((squares[x - 2] + squares[x - 1]) + (squares[x] + squares[x + 1]) + squares[x + 2]) / kCount;
                const float spread = std::max(square - mean * mean, 1e-3f);
                // Fine detail is worth more than the little noise that hides in it where many frames count.
                const float real = std::clamp((1 + support[x]) * (1 - noise[x] / spread), 0.0f, 1.0f);
                const float grain = (1 - strength_.calm) * support[x];
                const float keep = grain + (sharpen[x] - grain) * real;
                out[x] = mean + keep * (part[y][x] - mean);
            }
        }
        for (int y = kTileMargin; y < kTileSide - kTileMargin; ++y)
            std::copy_n(&work.merged[y][kTileMargin], kTileCore, &part[y][kTileMargin]);
    }
}

void TileMerger::write(int left, int top, View<std::uint16_t> result) const {
    const MergeWork& work = work_[0];
    const int cols = std::min(kTileCore, result.width() / 2 - left);
    const int rows = std::min(kTileCore, result.height() / 2 - top);
    const float unit = strength_.gain / static_cast<float>(kSampleUnit << burst_.scale.shift);
    const float white = static_cast<float>(16383 >> burst_.scale.shift);
    const std::array<int, 4>& black = burst_.scale.black;
    for (int y = 0; y < rows; ++y) {
        const int row = kTileMargin + y;
        const float* a = &work.parts[0][row][kTileMargin];
        const float* b = &work.parts[1][row][kTileMargin];
        const float* c = &work.parts[2][row][kTileMargin];
        const float* d = &work.parts[3][row][kTileMargin];
        std::uint16_t* upper = result.row(2 * (top + y)) + 2 * left;
        std::uint16_t* lower = result.row(2 * (top + y) + 1) + 2 * left;
        const auto finish = [&](float value, int position) {
            const float level = static_cast<float>(black[static_cast<std::size_t>(position)] >> burst_.scale.shift);
            return static_cast<std::uint16_t>(std::clamp(value * (0.5f * unit) + level, 0.0f, white) + 0.5f);
        };
        for (int x = 0; x < cols; ++x) {
            upper[2 * x] = finish((a[x] + b[x]) + (c[x] + d[x]), 0);
            upper[2 * x + 1] = finish((a[x] - b[x]) + (c[x] - d[x]), 1);
            lower[2 * x] = finish((a[x] + b[x]) - (c[x] + d[x]), 2);
            lower[2 * x + 1] = finish((a[x] - b[x]) - (c[x] - d[x]), 3);
        }
    }
}

void TileMerger::merge(int left, int top, View<std::uint16_t> result) {
    read_tiles(left - kTileMargin, top - kTileMargin);
    expect_noise();
    for (std::size_t i = 0; i < burst_.frames.size(); ++i)
        if (static_cast<int>(i) != burst_.reference) weigh(i, left - kTileMargin, top - kTileMargin);
    average();
    mend();
    write(left, top, result);
}

} // namespace nyxe
