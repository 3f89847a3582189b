// Sweeps over bytes.
#pragma once

#include "engine/cpu/convolution/byte_rows.h"

namespace nyxe::engine::NYXE_VECTORS {

// All positions of a strip for some neighbouring channels.
void sweep_strip(const ByteSweep& sweep, const StripPlan& plan, const std::int32_t* strip, const Runs& runs,
                 Tile<ByteWork>& tile, int channel, int channels, const std::int32_t* windows, std::uint8_t* out) {
    alignas(64) std::int32_t sums[kAccumulators * kLanes + 16];
    Scale scales[kMostChannels];
    int zeros[kMostChannels];
    for (int c = 0; c < channels; ++c) {
        scales[c] = scale_of(sweep, own_channel(sweep, channel + c));
        zeros[c] = weight_zero(sweep, own_channel(sweep, channel + c));
    }
    for (int r = 0; r < runs.count; ++r) {
        for (int at = 0; at < runs.length;) {
            const int vectors = next_vectors(channels, runs.length - at);
            // A tile computes whole vectors; length leaves out the lanes past the end of the run.
            const int position = r * plan.pitch + at, length = least(vectors * kLanes, runs.length - at);
            tile.in = strip + position;
            tile.out = sums;
            tile.out_step = vectors * kLanes;
            sum_tile(tile, channels, vectors);
            // The sums of a tile start at 0 again in each turn, while window sums are kept for the
            // whole strip, hence the added position.
            const auto row = [&](int c, int first) {
                return SumRow{sweep, scales[c], zeros[c], sums + c * tile.out_step + first,
                              windows != nullptr ? windows + position + first : nullptr};
            };
            at += vectors * kLanes;
            // Output positions follow one another without a gap, so no pieces need to be cut. Each
            // channel is written by itself at a column step of 1, so this path counts on a sweep
            // without pairs.
            if (runs.whole && runs.count == 1) { // rows follow each other here and there
                for (int c = 0; c < channels; ++c) {
                    requantise(row(c, 0), length, 1, out + c * sweep.out_channel_step + position);
                }
                continue;
            }
            each_piece(plan, sweep.out_width, position, length, [&](int y, int x, int first, int count) {
                std::uint8_t* to = out + y * sweep.out_row_step + x * sweep.out_column_step;
                if (sweep.pair_weight != 0) {
                    // Two channels of sums make one channel of output, so the target moves one
                    // step for two channels, and channels must be even here.
                    for (int c = 0; c < channels; c += 2, to += sweep.out_channel_step) {
                        requantise_pairs(row(c, first), row(c + 1, first), count, to);
                    }
                    return;
                }
                for (int c = 0; c < channels; ++c, to += sweep.out_channel_step) {
                    requantise(row(c, first), count, sweep.out_column_step, to);
                }
            });
        }
    }
}

// The sum of the input under each window.
void sum_windows(const std::int32_t* strip, int length, const ByteWeights& packed, int channels, int values,
                 Tile<ByteWork> tile, std::int32_t* to) {
    // The kernel behind those of all channels. The tile is a copy, so the caller's weights and
    // starts stay as they are.
    tile.weights[0] = packed.units + channels * packed.kernel;
    tile.start[0] = kSignedInput ? 128 * values : 0;
    // Full width to the end, so both the strip and the target need room beyond length: with steps
    // of 32, a length of 50 writes 64 sums.
    for (int at = 0; at < length; at += kMostVectors * kLanes) {
        tile.in = strip + at;
        tile.out = to + at;
        sum_tile(tile, 1, kMostVectors);
    }
}

// Weights are packed once; then, unless whole rows can be swept, each group goes strip by strip:
// its input is laid out, window sums are taken if needed, and tiles of a few output channels are
// summed and turned into bytes. The scratch memory holds all buffers at the plan's offsets and
// must be aligned for them.
void sweep_bytes(const ByteSweep& sweep, const StripPlan& plan, std::byte* scratch) {
    auto* taps = reinterpret_cast<TapOffset*>(scratch + plan.offsets);
    auto* lines = reinterpret_cast<std::uint8_t*>(scratch + plan.lines);
    auto* strip = reinterpret_cast<std::int32_t*>(scratch + plan.strip);
    auto* windows = reinterpret_cast<std::int32_t*>(scratch + plan.sums);
    ByteWeights packed{reinterpret_cast<std::int32_t*>(scratch + plan.weights),
                       reinterpret_cast<std::int32_t*>(scratch + plan.starts), 0, false};
    // Comes first, as both ways below read the packed weights and window_sums.
    pack_weights(sweep, plan, packed);
    if (const SweepByteRows by_rows = find_byte_rows(sweep); by_rows != nullptr)
        return sweep_byte_channels(sweep, plan, packed, by_rows, lines);
    list_taps(sweep, plan, 0, taps);

    Tile<ByteWork> tile{};
    tile.plane_size = plan.plane_size;
    tile.planes = plan.planes;
    tile.taps = taps;
    tile.tap_count = plan.taps;
    tile.weight_plane = plan.taps;
    const int values = sweep.channels * sweep.slices * sweep.taps.rows * sweep.taps.columns;
    for (int group = 0; group < sweep.groups; ++group) {
        const std::uint8_t* in = sweep.in + std::ptrdiff_t{group} * sweep.channels * sweep.channel_step;
        for (int y = 0; y < sweep.out_height; y += plan.rows) {
            const int rows = least(plan.rows, sweep.out_height - y);
            fill_strip<kUnitBytes>(sweep, plan, in, group + 1 < sweep.groups, y, rows, lines, strip);
            const Runs runs = plan_runs(sweep, plan, rows);
            if (packed.window_sums) {
                // The window sums depend on the input alone, so one pass serves all output
                // channels of the group. The last row counts only up to out_width, not to the
                // pitch.
                sum_windows(strip, (rows - 1) * plan.pitch + sweep.out_width, packed, sweep.groups * sweep.out_channels,
                            values, tile, windows);
            }
            for (int c = 0; c < sweep.out_channels;) {
                const int channel = group * sweep.out_channels + c, channels = channels_for(sweep.out_channels - c);
                for (int i = 0; i < channels; ++i) {
                    tile.weights[i] = packed.units + (channel + i) * packed.kernel;
                    tile.start[i] = packed.starts[channel + i];
                }
                // The output pointer carries the strip's first row, as positions within a strip
                // count from 0.
                sweep_strip(sweep, plan, strip, runs, tile, channel, channels, packed.window_sums ? windows : nullptr,
                            sweep.out + own_channel(sweep, channel) * sweep.out_channel_step + y * sweep.out_row_step);
                c += channels;
            }
        }
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
