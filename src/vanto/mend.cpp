// A value moves towards the mean around it as far as noise explains that it departs from it.
#include "vanto/mend.h"

#include <algorithm>
#include <cmath>

namespace nyxe::vanto {

namespace {

constexpr int kReach = 3; // cells around each cell
static_assert(kReach <= kTileMargin);

constexpr float kContrast = 0.35f; // of texture, as a share of its light

// The mean of a block's cells.
float light_of(const CellParts& merged, int block_x, int block_y) {
    static_assert(kBlock == 2);
    const float* upper = &merged.values[0][kBlock * block_y][kBlock * block_x];
    const float* lower = upper + kTileSide;
    return std::max(0.25f * ((upper[0] + upper[1]) + (lower[0] + lower[1])), 0.0f);
}

// What to expect of the cells in a row of blocks.
struct RowNoise {
    float variance[kTileSide];
    float grain[kTileSide]; // share of plain noise that stays
    float doubt[kTileSide]; // how readily a departure counts as detail, which is worth more than a little noise
    float dark[kTileSide];  // 1 where there is too little light for texture to show in the noise, 0 where there is much

    RowNoise(const CellParts& merged, int row, const BlockPlane& noise, const ExpectedNoise& expected, int frames,
             float calm) {
        for (int block = 0; block < kTileBlocks; ++block) {
            const float left = noise[row][block];
            const float support = std::min(std::sqrt(1 / (left * static_cast<float>(frames))), 1.0f);
            const float usual = left * expected.mean[row][block];
            const float texture = kContrast * light_of(merged, block, row);
            const auto set = [&](float* cells, float value) { std::fill_n(cells + kBlock * block, kBlock, value); };
            set(variance, usual);
            set(grain, (1 - calm) * support);
            set(doubt, 1 + 2 * support);
            set(dark, usual / (usual + texture * texture));
        }
    }
};

// What the cells show around each cell of a row, in a window that reaches so many cells to each side.
template <int kCells> struct Around {
    // By chance noise shows up to so much more than its usual variance: twice the error, the root of 2 / cells.
    static constexpr float kChance = kCells == 1 ? 0.94f : 0.4f;

    float mean[kTileSide];
    float variance[kTileSide];

    // From the sums of the columns.
    Around(const float (&sums)[kTileSide], const float (&squares)[kTileSide]) {
        constexpr float kShare = 1.0f / ((2 * kCells + 1) * (2 * kCells + 1));
        for (int x = kTileMargin; x < kTileSide - kTileMargin; ++x) {
            float sum = 0, square = 0;
            for (int i = x - kCells; i <= x + kCells; ++i) {
                sum += sums[i];
                square += squares[i];
            }
            mean[x] = sum * kShare;
            variance[x] = std::max(square * kShare - mean[x] * mean[x], 1e-3f);
        }
    }
};

void mend_row(const float (&part)[kTileSide][kTileSide], int y, const RowNoise& noise, float* out) {
    float near_sums[kTileSide], near_squares[kTileSide]; // of columns
    float wide_sums[kTileSide], wide_squares[kTileSide];
    for (int x = 0; x < kTileSide; ++x) {
        float sum = 0, square = 0;
        const auto add = [&](int row) {
            sum += part[row][x];
            square += part[row][x] * part[row][x];
        };
        for (int row = y - 1; row <= y + 1; ++row) add(row);
        near_sums[x] = sum;
        near_squares[x] = square;
        for (int i = 2; i <= kReach; ++i) {
            add(y - i);
            add(y + i);
        }
        wide_sums[x] = sum;
        wide_squares[x] = square;
    }
    const Around<1> near(near_sums, near_squares);
    const Around<kReach> wide(wide_sums, wide_squares);
    for (int x = kTileMargin; x < kTileSide - kTileMargin; ++x) {
        const auto detail_in = [&](const auto& around) {
            const float by_chance = (1 + around.kChance * noise.dark[x]) * noise.variance[x];
            return std::clamp(noise.doubt[x] * (1 - by_chance / around.variance[x]), 0.0f, 1.0f);
        };
        // Where an edge runs through the surroundings, the nearest cells may still show nothing but noise.
        constexpr float kEdge = 6; // times the noise's variance
        const float wide_detail = detail_in(wide), near_detail = detail_in(near);
        const bool beside_edge = wide.variance[x] > kEdge * noise.variance[x] && near_detail < wide_detail;
        const float mean = beside_edge ? near.mean[x] : wide.mean[x];
        const float detail = beside_edge ? near_detail : wide_detail;
        const float keep = noise.grain[x] + (1 - noise.grain[x]) * detail;
        out[x] = mean + keep * (part[y][x] - mean);
    }
}

} // namespace

void take_apart(const float (&samples)[kTileSamples][kTileSamples], CellParts& parts) {
    for (int y = 0; y < kTileSide; ++y) {
        const float* upper = samples[2 * y];
        const float* lower = samples[2 * y + 1];
        for (int x = 0; x < kTileSide; ++x) {
            const float a = upper[2 * x] + upper[2 * x + 1];
            const float b = upper[2 * x] - upper[2 * x + 1];
            const float c = lower[2 * x] + lower[2 * x + 1];
            const float d = lower[2 * x] - lower[2 * x + 1];
            parts.values[0][y][x] = 0.5f * (a + c);
            parts.values[1][y][x] = 0.5f * (b + d);
            parts.values[2][y][x] = 0.5f * (a - c);
            parts.values[3][y][x] = 0.5f * (b - d);
        }
    }
}

void mend(const CellParts& merged, const BlockPlane& noise, const ExpectedNoise& expected, int frames, float calm,
          CellParts& mended) {
    static_assert(kTileMargin % kBlock == 0);
    for (int top = kTileMargin; top < kTileSide - kTileMargin; top += kBlock) {
        const RowNoise row(merged, top / kBlock, noise, expected, frames, calm);
        for (int y = top; y < top + kBlock; ++y)
            for (int part = 0; part < 4; ++part) mend_row(merged.values[part], y, row, mended.values[part][y]);
    }
}

} // namespace nyxe::vanto
