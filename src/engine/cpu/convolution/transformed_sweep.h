// Sweeps with transformed kernels of 3 x 3, after Winograd: tiles of 2 x 2 outputs, whose lanes are neighbouring tiles.
#pragma once

#include "engine/cpu/convolution/float_strip.h"

namespace nyxe::engine::NYXE_VECTORS {

// The 4 x 4 values under each of some neighbouring tiles, for one input channel.
NYXE_INLINE void transform_input(const float* const* taps, std::ptrdiff_t at, float* to, std::ptrdiff_t position) {
    Floats rows[4][4];
    for (int i = 0; i < 4; ++i) {
        const Floats a = load(taps[i * 4] + at), b = load(taps[i * 4 + 1] + at), c = load(taps[i * 4 + 2] + at),
                     d = load(taps[i * 4 + 3] + at);
        rows[i][0] = subtract(a, c);
        rows[i][1] = add(b, c);
        rows[i][2] = subtract(c, b);
        rows[i][3] = subtract(b, d);
    }
    for (int j = 0; j < 4; ++j) {
        store(to + j * position, subtract(rows[0][j], rows[2][j]));
        store(to + (4 + j) * position, add(rows[1][j], rows[2][j]));
        store(to + (8 + j) * position, subtract(rows[2][j], rows[1][j]));
        store(to + (12 + j) * position, subtract(rows[1][j], rows[3][j]));
    }
}

// Sixteen products of each tile to two rows of outputs.
NYXE_INLINE void transform_output(const float* from, std::ptrdiff_t position, Floats bias,
                                  const FloatActivation& activation, int channel, float* first_row, float* second_row) {
    Floats columns[2][4];
    for (int j = 0; j < 4; ++j) {
        const Floats a = load(from + j * position), b = load(from + (4 + j) * position),
                     c = load(from + (8 + j) * position), d = load(from + (12 + j) * position);
        columns[0][j] = add(a, add(b, c));
        columns[1][j] = subtract(b, add(c, d));
    }
    for (int i = 0; i < 2; ++i) {
        const Floats* row = columns[i];
        Floats even = add(add(row[0], add(row[1], row[2])), bias),
               odd = add(subtract(row[1], add(row[2], row[3])), bias);
        if (activation.code > 0) {
            even = activate(even, activation, channel);
            odd = activate(odd, activation, channel);
        }
        float* to = i == 0 ? first_row : second_row;
        store(to, first_pairs(even, odd));
        store(to + kLanes, last_pairs(even, odd));
    }
}

struct TransformedStrip {
    const FloatSweep& sweep;
    const TransformPlan& plan;
    int first_row; // of the strip, in tiles
    float *values, *products, *rows;
};

void place_rows(const TransformedStrip& work, int position, int length, int channel) {
    const FloatSweep& sweep = work.sweep;
    float* const plane = sweep.out + channel * sweep.out_channel_step;
    each_piece(
        work.plan.strip, work.plan.tiles.out_width, position, length, [&](int row, int column, int first, int count) {
            const int y = 2 * (work.first_row + row), x = 2 * column, columns = least(2 * count, sweep.out_width - x);
            for (int i = 0; i < 2 && y + i < sweep.out_height; ++i) {
                copy(work.rows + i * 2 * TransformPlan::kTiles + 2 * first, plane + (y + i) * sweep.out_row_step + x,
                     columns);
            }
        });
}

// All output channels of some neighbouring tiles.
void multiply_tiles(const TransformedStrip& work, int position, int length) {
    constexpr std::ptrdiff_t kTiles = TransformPlan::kTiles;
    const FloatSweep& sweep = work.sweep;
    const TapOffset tap = {0, 0};
    Tile<FloatWork> tile{};
    tile.plane_size = kTiles;
    tile.planes = sweep.channels;
    tile.taps = &tap;
    tile.tap_count = 1;
    tile.weight_plane = 4;
    tile.out_step = kTiles;
    const int vectors = (length + kLanes - 1) / kLanes;
    for (int c = 0; c < sweep.out_channels;) {
        const int channels = channels_for(sweep.out_channels - c);
        for (int p = 0; p < 16; ++p) {
            const float* weights = sweep.weights.data + std::ptrdiff_t{p} * work.plan.inputs * work.plan.outputs;
            for (int i = 0; i < channels; ++i) {
                tile.weights[i] = weights + (c + i) / 4 * 4 * std::ptrdiff_t{work.plan.inputs} + (c + i) % 4;
            }
            for (int at = 0; at < vectors;) {
                const int now = next_vectors(channels, (vectors - at) * kLanes);
                tile.in = work.values + p * sweep.channels * kTiles + at * kLanes;
                tile.out = work.products + p * 8 * kTiles + at * kLanes;
                sum_tile(tile, channels, now);
                at += now;
            }
        }
        for (int i = 0; i < channels; ++i) {
            const Floats bias = all(sweep.bias != nullptr ? sweep.bias[c + i] : 0.0F);
            for (int v = 0; v < vectors; ++v) {
                float* row = work.rows + v * 2 * kLanes;
                transform_output(work.products + i * kTiles + v * kLanes, 8 * kTiles, bias, sweep.activation, c + i,
                                 row, row + 2 * kTiles);
            }
            place_rows(work, position, length, c + i);
        }
        c += channels;
    }
}

void sweep_transformed(const FloatSweep& sweep, const TransformPlan& plan, std::byte* scratch) {
    constexpr std::ptrdiff_t kTiles = TransformPlan::kTiles;
    const StripPlan& strip_plan = plan.strip;
    auto* strip = reinterpret_cast<float*>(scratch + strip_plan.strip);
    TransformedStrip work{sweep,
                          plan,
                          0,
                          reinterpret_cast<float*>(scratch + plan.values),
                          reinterpret_cast<float*>(scratch + plan.products),
                          reinterpret_cast<float*>(scratch + plan.rows)};
    FloatSweep tiles = sweep;
    static_cast<Sweep&>(tiles) = plan.tiles;
    TapOffset taps[16];
    list_taps(tiles, strip_plan, 1, taps);
    for (int y = 0; y < plan.tiles.out_height; y += strip_plan.rows) {
        const int rows = least(strip_plan.rows, plan.tiles.out_height - y);
        fill_strip(tiles, strip_plan, sweep.in, y, rows, strip);
        work.first_row = y;
        const int all_tiles = (rows - 1) * strip_plan.pitch + plan.tiles.out_width;
        for (int position = 0; position < all_tiles; position += kTiles) {
            const int length = least(kTiles, all_tiles - position);
            for (int c = 0; c < sweep.channels; ++c) {
                const float* under[16];
                for (int i = 0; i < 16; ++i) under[i] = strip + c * strip_plan.plane_size + taps[i].strip + position;
                for (int at = 0; at < length; at += kLanes) {
                    transform_input(under, at, work.values + c * kTiles + at, sweep.channels * kTiles);
                }
            }
            multiply_tiles(work, position, length);
        }
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
