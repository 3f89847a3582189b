/*
 * Measures how the frames of a burst are blurred against the reference, and merges tiles in
 * half-overlapping patches of waves. Both paths put the reference first, load the four Bayer
 * colours of every frame into a patch and take the expected noise from the patch's middle. The
 * result of measure_blur is what a WaveMerger is built with; its merge adds up the patches and the
 * noise they have left. keep_detail mixes such a result into another merge of the same tile, block
 * by block.
 */
#include "vanto/tile_waves.h"

#include <algorithm>
#include <limits>
#include <new>

#include "base/buffer.h"
#include "base/parallel.h"

namespace nyxe::vanto {

using namespace raw;

namespace {

constexpr int kStep = kWaves / 2;

// The frames of a stack of patches, the reference first.
std::vector<std::size_t> order_of(std::size_t frames, int reference) {
    // With reference 2 of 4 frames this gives 2, 0, 1, 3. Patches, faint_ and the doubts are
    // indexed by place in this order, while tiles, frames and motions keep the burst's own
    // numbers.
    std::vector<std::size_t> order = {static_cast<std::size_t>(reference)};
    for (std::size_t i = 0; i < frames; ++i)
        if (i != order[0]) order.push_back(i);
    return order;
}

void load(std::span<const FrameTile> tiles, const std::vector<std::size_t>& order, int x, int y, PatchStack& patch) {
    for (std::size_t i = 0; i < order.size(); ++i)
        for (std::size_t colour = 0; colour < 4; ++colour) {
            // Colour 3, for example, starts at column 2x + 1 of row 2y + 1. From there one cell to
            // the right is two samples on, and one cell down is two whole rows of the tile.
            const std::int16_t* first =
                &tiles[order[i]].samples[2 * y + static_cast<int>(colour / 2)][2 * x + static_cast<int>(colour % 2)];
            patch.load(i, colour, [&](int col, int row) { return first[2 * (row * kTileSamples + col)]; });
        }
}

// Of the tile's noise, in the middle of the patch.
ColourValues variances_at(const ExpectedNoise& expected, int x, int y) {
    ColourValues variances;
    for (std::size_t colour = 0; colour < 4; ++colour)
        variances[colour] = expected.colours[colour][(y + kStep) / kBlock][(x + kStep) / kBlock];
    return variances;
}

// False once a piece that the patch touches has a noise of 0 or less, the value at which
// weigh_tile, too, gives a frame no weight.
bool shows(const FrameTile& tile, int x, int y) {
    for (int row = y / kPiece; row <= (y + kWaves - 1) / kPiece; ++row)
        for (int col = x / kPiece; col <= (x + kWaves - 1) / kPiece; ++col)
            if (tile.noise[row][col] <= 0) return false;
    return true;
}

// Of the fields that meet in the middle of the patch.
float most_in_the_middle(const FieldPlane& fields, int x, int y) {
    constexpr int kCells = kField * kBlock;
    static_assert(kStep % kCells == 0);
    // Patches start at multiples of kStep, so their middle is a corner shared by four fields. Half
    // a patch on each side keeps the indices within the plane.
    const auto &above = fields[(y + kStep) / kCells - 1], &below = fields[(y + kStep) / kCells];
    const int right = (x + kStep) / kCells;
    return std::max({above[right - 1], above[right], below[right - 1], below[right]});
}

void measure_tile(const Burst& burst, const Motions& motions, int left, int top, std::span<FrameTile> tiles,
                  BlurMeter& meter) {
    const std::vector<std::size_t> order = order_of(tiles.size(), burst.reference);
    cut_tile(burst.frames[order[0]], burst.layout, left, top, tiles[order[0]]);
    ExpectedNoise expected;
    expect_noise(tiles[order[0]], burst.noise, expected);
    for (std::size_t i = 1; i < order.size(); ++i)
        cut_moved_tile(burst.frames[order[i]], burst.layout, motions[order[i]], left, top, tiles[order[i]]);
    PatchStack patch(order.size());
    for (int y = 0; y + kWaves <= kTileSide; y += kStep)
        for (int x = 0; x + kWaves <= kTileSide; x += kStep) {
            // One frame that lacks a part drops the patch for all. In merge such a frame only gets
            // an infinite doubt.
            if (!std::all_of(tiles.begin(), tiles.end(), [&](const FrameTile& tile) { return shows(tile, x, y); }))
                continue;
            load(tiles, order, x, y, patch);
            const ColourValues variances = variances_at(expected, x, y);
            if (stood_still(patch, variances)) meter.add(patch, variances);
        }
}

} // namespace

BurstBlur measure_blur(const Burst& burst, const Motions& motions, void* memory_manager) {
    constexpr int kMost = 32; // tiles are enough
    constexpr int kGroups = 8;
    const int cols = std::max(burst.frames[0].width() / 2 / kTileSide, 1);
    const int rows = std::max(burst.frames[0].height() / 2 / kTileSide, 1);
    const int count = std::min(cols * rows, kMost);
    // Each group has its own meter and its own tiles, so the groups share nothing that they write
    // and need no lock.
    std::vector<BlurMeter> meters(kGroups, BlurMeter(burst.frames.size()));
    parallel_each(kGroups, [&](int group) {
        Buffer<FrameTile> tiles(burst.frames.size(), memory_manager);
        if (!tiles) throw std::bad_alloc();
        for (int i = group; i < count; i += kGroups) {
            // Spreads the tiles evenly: of 10 x 8 tiles 32 are taken, and i = 31 gives tile 77, in
            // column 7 of row 7.
            const int tile = static_cast<int>(static_cast<std::int64_t>(i) * cols * rows / count);
            measure_tile(burst, motions, tile % cols * kTileSide, tile / cols * kTileSide,
                         {&tiles[0], burst.frames.size()}, meters[static_cast<std::size_t>(group)]);
        }
    });
    for (std::size_t i = 1; i < meters.size(); ++i) meters[0].add(meters[i]);
    constexpr float kCareful = 300; // the noise that is left is calmed later
    return {meters[0], kCareful};
}

void keep_detail(const float (&waves)[kTileSamples][kTileSamples], const BlockPlane& waves_noise,
                 const ExpectedNoise& expected, float (&merged)[kTileSamples][kTileSamples], BlockPlane& noise) {
    constexpr float kFew = 0.7f, kNone = 0.95f; // the noise left where few frames were merged by waves, and where none
    constexpr float kSure = 2;                  // how readily a departure counts as detail
    const auto each_sample = [](int x, int y, auto&& body) {
        for (int row = kBlockSamples * y; row < kBlockSamples * (y + 1); ++row)
            for (int col = kBlockSamples * x; col < kBlockSamples * (x + 1); ++col) body(row, col);
    };
    BlockPlane squares, around;
    for (int y = 0; y < kTileBlocks; ++y)
        for (int x = 0; x < kTileBlocks; ++x) {
            squares[y][x] = 0;
            each_sample(x, y, [&](int row, int col) {
                const float more = waves[row][col] - merged[row][col];
                squares[y][x] += more * more / expected.colours[row % 2 * 2 + col % 2][y][x];
            });
        }
    // The first pass has to be complete here: the second one changes `merged`, from which the
    // squares of neighbouring blocks are made.
    sum_neighbours(squares, around);
    constexpr float kSamples = 9 * kBlockSamples * kBlockSamples;
    for (int y = 0; y < kTileBlocks; ++y)
        for (int x = 0; x < kTileBlocks; ++x) {
            const float more_noise = std::max(waves_noise[y][x] - noise[y][x], 0.0f);
            const float few = std::clamp((waves_noise[y][x] - kFew) / (kNone - kFew), 0.0f, 1.0f);
            // The part of the departure that the waves' additional noise accounts for. With 0.95
            // left by waves and 0.25 in the mean, noise alone gives 0.7 * 144 = 100.8. If `around`
            // is that, the share is 0; at 134.4 it is 0.5, and from 201.6 on the waves are taken
            // whole. They also are where they left 0.7 or less, since `few` is 0 then.
            const float explained = few * more_noise * kSamples / std::max(around[y][x], 1e-6f);
            const float share = std::clamp(kSure * (1 - explained), 0.0f, 1.0f);
            each_sample(x, y,
                        [&](int row, int col) { merged[row][col] += share * (waves[row][col] - merged[row][col]); });
            noise[y][x] += share * (waves_noise[y][x] - noise[y][x]);
        }
}

// Keeps a reference to `blur`, which must outlive the merger. order_ has to stay declared before
// the members that are sized by it. The reference's own doubt, at place 0, stays 0.
WaveMerger::WaveMerger(const Burst& burst, const BurstBlur& blur, const Tolerance& tolerance)
    : blur_(blur), order_(order_of(burst.frames.size(), burst.reference)), faint_(order_.size()),
      patch_(order_.size()), doubts_{tolerance.strict, tolerance.excused, std::vector<float>(order_.size())} {}

void WaveMerger::merge(std::span<const FrameTile> tiles, const ExpectedNoise& expected,
                       float (&merged)[kTileSamples][kTileSamples], BlockPlane& noise) {
    const std::array<float, kWaves>& shares = patch_shares();
    // Patches are added on top of each other below, so both outputs must start at zero.
    for (auto& row : merged) std::fill(std::begin(row), std::end(row), 0.0f);
    for (BlockRow& row : noise) row.fill(0);
    for (std::size_t i = 1; i < order_.size(); ++i) find_faint(tiles[order_[0]], expected, tiles[order_[i]], faint_[i]);
    for (int y = 0; y + kWaves <= kTileSide; y += kStep)
        for (int x = 0; x + kWaves <= kTileSide; x += kStep) {
            load(tiles, order_, x, y, patch_);
            for (std::size_t i = 1; i < order_.size(); ++i)
                doubts_.frames[i] = shows(tiles[order_[i]], x, y) ? most_in_the_middle(faint_[i], x, y)
                                                                  : std::numeric_limits<float>::infinity();
            const float grain = merge_patch(patch_, blur_, variances_at(expected, x, y), doubts_, samples_);
            for (int row = 0; row < kWaves; ++row)
                for (int col = 0; col < kWaves; ++col) {
                    float* upper = &merged[2 * (y + row)][2 * (x + col)];
                    float* lower = &merged[2 * (y + row) + 1][2 * (x + col)];
                    upper[0] += samples_[0].values[row][col];
                    upper[1] += samples_[1].values[row][col];
                    lower[0] += samples_[2].values[row][col];
                    lower[1] += samples_[3].values[row][col];
                    // Each cell adds a quarter of its weighted grain, as a block has 2 x 2 cells;
                    // the block thus gets their mean.
                    noise[(y + row) / kBlock][(x + col) / kBlock] +=
                        grain * shares[row] * shares[col] / (kBlock * kBlock);
                }
        }
    // At the border of the tile a patch is missing.
    std::array<float, kTileSamples> whole;
    for (int i = 0; i < kTileSamples; ++i) {
        // Counts cells from the nearer edge, so the first two samples and the last two all get
        // cell 0. Within kStep of an edge only one patch covers this axis, and dividing by its
        // share makes up for the other. In a corner both axes are divided.
        const int cell = std::min(i / 2, kTileSide - 1 - i / 2);
        whole[i] = cell < kStep ? shares[cell] : 1.0f;
    }
    for (int y = 0; y < kTileSamples; ++y)
        for (int x = 0; x < kTileSamples; ++x) merged[y][x] /= whole[y] * whole[x];
}

} // namespace nyxe::vanto
