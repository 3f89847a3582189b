/*
 * Averages the frames of a burst over one tile and writes its core into the result. merge cuts the
 * reference first, because the noise expected from it is what the other frames are weighed by. The
 * mean then comes either from the blurred burst or block row by block row, and both ways leave
 * samples, remaining noise and total weight in the one Work. Those samples are taken apart, mended
 * by that noise and put together again in write. write_weights reads the totals of the latest
 * merge, so it has to follow the merge of the same tile.
 */
#include "vanto/tile_merge.h"

#include <algorithm>

#include "vanto/blurred_tiles.h"

namespace nyxe::vanto {

namespace {

// One value for each sample of a row of blocks.
void spread(const BlockRow& blocks, float* samples) {
    for (int x = 0; x < kTileBlocks; ++x) std::fill_n(samples + kBlockSamples * x, kBlockSamples, blocks[x]);
}

} // namespace

// Burst, motions and blurred burst are kept by reference or pointer and must outlive the merger.
// The three buffers may fail to get memory, so the merger has to be tested as a bool before merge
// is called.
TileMerger::TileMerger(const Burst& burst, const Motions& motions, int margin, const raw::BlurredBurst* blurred,
                       const MergeStrength& strength, void* memory_manager)
    : burst_(burst), motions_(motions), margin_(margin), strength_(strength), blurred_(blurred),
      tiles_(burst.frames.size(), memory_manager), weights_(burst.frames.size(), memory_manager),
      work_(1, memory_manager) {}

void TileMerger::merge(int left, int top, View<std::uint16_t> result) {
    Work& work = work_[0];
    // Negative at the frame's left and upper edge, -4 for a core at 0 with a margin of 4. cut_tile
    // fills such cells from the edge.
    const int first_col = left - margin_, first_row = top - margin_;
    FrameTile& reference = tiles_[static_cast<std::size_t>(burst_.reference)];
    cut_tile(burst_.frames[static_cast<std::size_t>(burst_.reference)], burst_.layout, first_col, first_row, reference);
    expect_noise(reference, burst_.noise, work.expected);
    for (std::size_t i = 0; i < tiles_.size(); ++i) {
        if (is_reference(i)) continue;
        cut_moved_tile(burst_.frames[i], burst_.layout, motions_[i], first_col, first_row, tiles_[i]);
        if (!blurred_) weigh_tile(reference, work.expected, tiles_[i], strength_.tolerance, weights_[i]);
    }
    // The blurred way finds its own mean, so weights_ stays unset there and average_row must not
    // run.
    if (blurred_)
        merge_blurred(left, top);
    else
        for (int y = 0; y < kTileBlocks; ++y) average_row(y);
    take_apart(work.merged, work.parts);
    mend(work.parts, work.noise, work.expected, static_cast<int>(tiles_.size()), strength_.calm, work.mended);
    write(left, top, result);
}

void TileMerger::merge_blurred(int left, int top) {
    Work& work = work_[0];
    const raw::BlurredBurst::Merged merged =
        blurred_->merge(part_of(burst_, {&tiles_[0], tiles_.size()}, left - margin_, top - margin_));
    for (int y = 0; y < kTileSamples; ++y) std::copy_n(merged.samples.ptr<float>(y), kTileSamples, work.merged[y]);
    for (int y = 0; y < kTileBlocks; ++y)
        for (int x = 0; x < kTileBlocks; ++x) {
            // One noise value covers kQuarter x kQuarter blocks, so that many neighbours read the
            // same one.
            constexpr int kQuarter = raw::kWaves / 2 / kBlock;
            work.noise[y][x] = merged.noise.at<float>(y / kQuarter, x / kQuarter);
            // Equal frames leave one part in their number of the variance, so the inverse stands
            // for their count: 0.25 left means a total of 4.
            work.total[y][x] = 1 / work.noise[y][x];
        }
}

// The weighted mean of the frames in one row of blocks.
void TileMerger::average_row(int y) {
    Work& work = work_[0];
    float(*merged)[kTileSamples] = &work.merged[kBlockSamples * y];
    const FrameTile& reference = tiles_[static_cast<std::size_t>(burst_.reference)];
    for (int row = 0; row < kBlockSamples; ++row)
        std::copy_n(reference.samples[kBlockSamples * y + row], kTileSamples, merged[row]);

    // The reference enters with weight 1 and all of its noise, so the total starts at 1 and
    // weights that are not negative cannot bring the division below to zero.
    BlockRow& total = work.total[y];
    BlockRow noise;
    total.fill(1);
    noise.fill(1);
    float factors[kTileSamples];
    for (std::size_t i = 0; i < tiles_.size(); ++i) {
        if (is_reference(i)) continue;
        const BlockRow& weights = weights_[i][y];
        for (int x = 0; x < kTileBlocks; ++x) {
            // Noise is known for each piece, not each block, so block numbers go through cells to
            // pieces.
            const float own = tiles_[i].noise[y * kBlock / kPiece][x * kBlock / kPiece];
            total[x] += weights[x];
            // Variances add with the square of the weight and are divided by the squared total
            // below. A second frame of weight 0.5 and noise 0.5 gives 1.125 / (1.5 * 1.5) = 0.5.
            noise[x] += weights[x] * weights[x] * own;
        }
        spread(weights, factors);
        for (int row = 0; row < kBlockSamples; ++row) {
            const std::int16_t* samples = tiles_[i].samples[kBlockSamples * y + row];
            for (int x = 0; x < kTileSamples; ++x) merged[row][x] += factors[x] * samples[x];
        }
    }
    BlockRow shares;
    for (int x = 0; x < kTileBlocks; ++x) {
        shares[x] = 1 / total[x];
        work.noise[y][x] = noise[x] * shares[x] * shares[x];
    }
    spread(shares, factors);
    for (int row = 0; row < kBlockSamples; ++row)
        for (int x = 0; x < kTileSamples; ++x) merged[row][x] *= factors[x];
}

void TileMerger::write_weights(int left, int top, View<std::uint16_t> map) const {
    const int margin = margin_ / kBlock;
    const int first_col = left / kBlock, first_row = top / kBlock;
    // A total equal to the number of frames becomes 255. With 8 frames, a total of 4 gives 127.5,
    // rounded to 128.
    const float unit = 255 / static_cast<float>(tiles_.size());
    for (int y = 0; y < std::min(core() / kBlock, map.height() - first_row); ++y)
        for (int x = 0; x < std::min(core() / kBlock, map.width() - first_col); ++x)
            map.at(first_col + x, first_row + y) =
                static_cast<std::uint16_t>(work_[0].total[margin + y][margin + x] * unit + 0.5f);
}

// Tiles at the right and lower edge may reach beyond the frame, so the core is cut off there.
void TileMerger::write(int left, int top, View<std::uint16_t> result) const {
    const auto& parts = work_[0].mended.values;
    const int cols = std::min(core(), result.width() / 2 - left);
    const int rows = std::min(core(), result.height() / 2 - top);
    const RawLayout& layout = burst_.layout;
    // Takes back the scale that cut_tile gave the samples; the half belongs to the sums of four
    // parts below. Gain is applied before black is added, so black stays where it is.
    const float unit = 0.5f * strength_.gain / static_cast<float>(kSampleUnit << layout.shift);
    const auto white = static_cast<float>(16383 >> layout.shift);
    const auto finish = [&](float value, int position) {
        const auto black = static_cast<float>(layout.black[static_cast<std::size_t>(position)] >> layout.shift);
        // Clamping comes before the conversion, since a negative value has no place in an unsigned
        // sample.
        return static_cast<std::uint16_t>(std::clamp(value * unit + black, 0.0f, white) + 0.5f);
    };
    for (int y = 0; y < rows; ++y) {
        const float* a = &parts[0][margin_ + y][margin_];
        const float* b = &parts[1][margin_ + y][margin_];
        const float* c = &parts[2][margin_ + y][margin_];
        const float* d = &parts[3][margin_ + y][margin_];
        std::uint16_t* upper = result.row(2 * (top + y)) + 2 * left;
        std::uint16_t* lower = result.row(2 * (top + y) + 1) + 2 * left;
        for (int x = 0; x < cols; ++x) {
            // The second part changes its sign with the column, the third with the row and the
            // fourth with both, which gives the four samples of a cell. The last argument picks
            // the black level of that position.
            upper[2 * x] = finish((a[x] + b[x]) + (c[x] + d[x]), 0);
            upper[2 * x + 1] = finish((a[x] - b[x]) + (c[x] - d[x]), 1);
            lower[2 * x] = finish((a[x] + b[x]) - (c[x] + d[x]), 2);
            lower[2 * x + 1] = finish((a[x] - b[x]) - (c[x] - d[x]), 3);
        }
    }
}

} // namespace nyxe::vanto
