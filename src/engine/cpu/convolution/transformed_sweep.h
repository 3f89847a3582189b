// Sweeps with transformed kernels, after Winograd: tiles of two outputs along each axis, whose lanes are neighbouring
// tiles. Bytes stand as 16-bit numbers, those of two input channels in a lane.
#pragma once

#include "engine/cpu/convolution/byte_strip.h"
#include "engine/cpu/convolution/float_strip.h"
#include "engine/cpu/convolution/requantise.h"

namespace nyxe::engine::NYXE_VECTORS {

inline constexpr int kTiles = TransformPlan::kTiles;

// One of the four values along an axis that the products take, from the four of the input.
template <class Vector> NYXE_INLINE Vector before_products(int index, const Vector* input) {
    // Two outputs of a three-value kernel take four products instead of six. The input 1, 2, 3, 4
    // becomes -2, 5, 1, -2. A kernel of ones, transformed to 1, 1.5, 0.5, 1, gives the products
    // -2, 7.5, 0.5, -2, from which after_products makes 6 and 9: the sums of 1 to 3 and of 2 to 4.
    switch (index) {
    case 0: return subtract(input[0], input[2]);
    case 1: return add(input[1], input[2]);
    case 2: return subtract(input[2], input[1]);
    default: return subtract(input[1], input[3]);
    }
}

// One of the two outputs along an axis, from four products.
template <class Vector> NYXE_INLINE Vector after_products(int index, const Vector* products) {
    return index == 0 ? add(products[0], add(products[1], products[2]))
                      : subtract(products[1], add(products[2], products[3]));
}

// Four vectors that lie a step apart.
template <class Vector, class Unit> NYXE_INLINE void load_four(const Unit* from, std::ptrdiff_t step, Vector* values) {
    // The cast only renames the bits: units of 32 bits may be wanted as 16-bit halves or as
    // unsigned words.
    repeat<4>(NYXE_STEP(i) { values[i] = __builtin_bit_cast(Vector, load(from + i * step)); });
}

struct TransformedFloats {
    using Work = FloatWork;
    using Unit = float;
    using Input = Floats;
    using Output = Floats;

    const FloatSweep& sweep;
    const float* weights = sweep.weights.data;

    NYXE_INLINE void finish(int channel, int, Floats even, Floats odd, float* to) const {
        // even holds the left output of each tile and odd the right one; interleaving them at the
        // end restores the order of columns. Bias and activation wait until here, because the
        // products before are not outputs yet.
        const Floats bias = all(sweep.bias != nullptr ? sweep.bias[channel] : 0.0F);
        even = add(even, bias);
        odd = add(odd, bias);
        if (sweep.activation.code > 0) {
            even = activate(even, sweep.activation, channel);
            odd = activate(odd, sweep.activation, channel);
        }
        store(to, first_pairs(even, odd));
        store(to + kLanes, last_pairs(even, odd));
    }
    NYXE_INLINE void place(int, const float* from, int count, float* to) const { copy(from, to, count); }
};

struct TransformedBytes {
    using Work = PairWork;
    using Unit = std::int32_t;
    using Input = Halves;
    using Output = Words;

    const ByteSweep& sweep;
    const std::int32_t* weights = sweep.pairs;

    // Kernels are twice as large along each axis.
    NYXE_INLINE void finish(int channel, int axes, Words even, Words odd, std::int32_t* to) const {
        using Signed [[gnu::vector_size(4 * kLanes)]] = std::int32_t;
        // Each axis doubles the sums, so an output of -6 arrives as -24 over two axes, and a shift
        // by 2 restores it. The shift is signed to keep negative sums right, and comes before the
        // bias, which is not doubled. Additions may wrap on the way, but the final sum before the
        // shift must fit 32 bits.
        const auto lanes = [&](Words sums) {
            const Words whole = __builtin_bit_cast(Words, __builtin_bit_cast(Signed, sums) >> axes);
            return __builtin_bit_cast(Floats, whole + static_cast<std::uint32_t>(sweep.bias[channel]));
        };
        const Floats evens = lanes(even), odds = lanes(odd);
        store(to, __builtin_bit_cast(Ints, first_pairs(evens, odds)));
        store(to + kLanes, __builtin_bit_cast(Ints, last_pairs(evens, odds)));
    }
    NYXE_INLINE void place(int channel, const std::int32_t* from, int count, std::uint8_t* to) const {
        // finish stores whole vectors into scratch memory; narrowing to bytes waits until here,
        // where only the columns that belong to the output are counted.
        const Scale scale = scale_of(sweep, channel);
        requantise({sweep, scale, 0, from, nullptr}, count, 1, to);
    }
};

template <class Kind> struct TransformedStrip {
    using Unit = typename Kind::Unit;
    Kind kind;
    const TransformPlan& plan;
    int first_row; // of the strip, in tiles
    // Areas of the scratch memory. Products are overwritten for each batch of output channels, and
    // rows for each channel and slice, so both must be used up before the next one.
    Unit *strip, *values, *products, *rows;
    TapOffset taps[16];
};

// The sixteen values of neighbouring tiles that stand a step apart, from those that tap(row, column) gives.
template <class Kind, class Tap>
NYXE_INLINE void transform_input(const Tap& tap, typename Kind::Unit* to, std::ptrdiff_t step) {
    using Input = typename Kind::Input;
    // The first pass works across each row and stores its results turned, so that columns[j] holds
    // the four values that the second pass combines downwards. Position p is thus 4 * vertical +
    // horizontal index, the order in which transform_outputs reads the products.
    Input columns[4][4];
    repeat<4>(NYXE_STEP(i) {
        Input row[4];
        repeat<4>(NYXE_STEP(j) { row[j] = tap(i, j); });
        repeat<4>(NYXE_STEP(j) { columns[j][i] = before_products(j, row); });
    });
    repeat<16>(NYXE_STEP(p) {
        store(to + p * step, __builtin_bit_cast(typename Kind::Work::Vector, before_products(p / 4, columns[p % 4])));
    });
}

// What all input channels have under some neighbouring tiles.
template <int kSlices, class Kind> void transform_inputs(const TransformedStrip<Kind>& work, int position, int length) {
    using Input = typename Kind::Input;
    using Unit = typename Kind::Unit;
    const StripPlan& strip = work.plan.strip;
    // Values are ordered by position, then plane, then tile. All planes of one position thus look
    // like a small strip with kTiles places in each plane, which multiply_tiles can hand to
    // sum_tile.
    const std::ptrdiff_t step = std::ptrdiff_t{strip.planes} * kTiles, slice = strip.planes * strip.plane_size;
    for (int c = 0; c < strip.planes; ++c) {
        for (int at = 0; at < length; at += kLanes) {
            const Unit* const from = work.strip + c * strip.plane_size + position + at;
            Unit* const to = work.values + c * kTiles + at;
            const auto tap = [&](int i, int j) __attribute__((always_inline)) {
                return from + work.taps[4 * i + j].strip;
            };
            repeat<kSlices>(NYXE_STEP(z) {
                const auto value = [&](int i, int j) __attribute__((always_inline)) {
                    if constexpr (kSlices == 1) {
                        return __builtin_bit_cast(Input, load(tap(i, j)));
                    } else {
                        Input slices[4];
                        // Depth is combined first, across the four slices. Each z then fills 16
                        // positions of its own, 64 in all.
                        load_four(tap(i, j), slice, slices);
                        return before_products(z, slices);
                    }
                };
                transform_input<Kind>(value, to + 16 * z * step, step);
            });
        }
    }
}

// The products of some neighbouring tiles for a few output channels.
template <class Kind> void multiply_tiles(const TransformedStrip<Kind>& work, int vectors, int channel, int channels) {
    const TransformPlan& plan = work.plan;
    const TapOffset tap = {0, 0};
    // Each position is a matrix product over the input planes, expressed as a window of one tap.
    // The start values and the activation stay zero, since finish applies bias and activation to
    // the outputs.
    Tile<typename Kind::Work> tile{};
    tile.plane_size = kTiles;
    tile.planes = plan.strip.planes;
    tile.taps = &tap;
    tile.tap_count = 1;
    tile.weight_plane = 4;
    tile.out_step = kTiles;
    for (int p = 0; p < plan.positions; ++p) {
        const auto* weights = work.kind.weights + std::ptrdiff_t{p} * plan.inputs * plan.outputs;
        for (int i = 0; i < channels; ++i) {
            // Weights of four output channels lie side by side for each input: with 32 inputs,
            // channel 6 starts at 4 * 32 + 2 = 130, and weight_plane leads from there to the next
            // input.
            tile.weights[i] = weights + (channel + i) / 4 * 4 * std::ptrdiff_t{plan.inputs} + (channel + i) % 4;
        }
        for (int at = 0; at < vectors;) {
            const int now = next_vectors(channels, (vectors - at) * kLanes);
            tile.in = work.values + std::ptrdiff_t{p} * plan.strip.planes * kTiles + at * kLanes;
            // Each position has room for 8 channels, however few are in use, so that
            // transform_outputs can rely on a fixed step.
            tile.out = work.products + p * 8 * kTiles + at * kLanes;
            sum_tile(tile, channels, now);
            at += now;
        }
    }
}

// The rows of a slice of outputs, for one channel.
template <int kSlices, class Kind>
void transform_outputs(const TransformedStrip<Kind>& work, const typename Kind::Unit* products, int vectors,
                       int channel, int z) {
    using Output = typename Kind::Output;
    constexpr std::ptrdiff_t kStep = 8 * kTiles;
    for (int v = 0; v < vectors; ++v) {
        const auto* const from = products + v * kLanes;
        Output rows[2][4];
        repeat<4>(NYXE_STEP(j) {
            Output column[4];
            repeat<4>(NYXE_STEP(i) {
                const auto* const product = from + (4 * i + j) * kStep;
                if constexpr (kSlices == 1) {
                    column[i] = __builtin_bit_cast(Output, load(product));
                } else {
                    Output slices[4];
                    // Products of successive depths lie 16 positions apart, as transform_inputs
                    // laid out the values.
                    load_four(product, 16 * kStep, slices);
                    column[i] = after_products(z, slices);
                }
            });
            repeat<2>(NYXE_STEP(i) { rows[i][j] = after_products(i, column); });
        });
        // The vertical pass is done; finish gets the two results of the horizontal one. A tile
        // makes two columns, so each row of outputs takes 2 * kTiles units.
        repeat<2>(NYXE_STEP(i) {
            work.kind.finish(channel, kSlices == 1 ? 2 : 3, after_products(0, rows[i]), after_products(1, rows[i]),
                             work.rows + (i * kTiles + v * kLanes) * 2);
        });
    }
}

template <class Kind>
void place_rows(const TransformedStrip<Kind>& work, int position, int length, int channel, int z) {
    const auto& sweep = work.kind.sweep;
    auto* const plane = sweep.out + channel * sweep.out_channel_step + z * sweep.out_slice_step;
    const int tile_columns = work.plan.tiles.out_width;
    each_piece(work.plan.strip, tile_columns, position, length, [&](int row, int column, int first, int count) {
        // Tiles may reach beyond the output. With an out_width of 7, a piece of four tiles from
        // column 0 has 8 columns, of which 7 are placed; at an odd height the loop below stops
        // after the first row of the last tiles.
        const int y = 2 * (work.first_row + row), x = 2 * column, columns = least(2 * count, sweep.out_width - x);
        for (int i = 0; i < 2 && y + i < sweep.out_height; ++i) {
            work.kind.place(channel, work.rows + (i * kTiles + first) * 2, columns,
                            plane + (y + i) * sweep.out_row_step + x);
        }
    });
}

// The slices under the tiles, one after another.
template <class S, class Unit, class Fill>
void fill_slices(const S& sweep, const TransformPlan& plan, Unit* strip, const Fill& fill) {
    // Static, because tiles keeps a pointer to it. input_row takes the -1 for border and gives
    // null for each row of the slice.
    static constexpr int kMissing = -1;
    S tiles = sweep;
    // Only the sizes and steps of the base are replaced; the border's value and the other members
    // of S stay those of the sweep.
    static_cast<Sweep&>(tiles) = plan.tiles;
    for (int z = 0; z < plan.slices; ++z, strip += plan.strip.planes * plan.strip.plane_size) {
        const int slice = plan.slices == 1 ? 0 : sweep.slice_index[z];
        tiles.slice_index = slice < 0 ? &kMissing : nullptr;
        // A missing slice keeps the address of slice 0, so that no pointer before the input is
        // formed.
        fill(tiles, sweep.in + most(slice, 0) * sweep.slice_step, strip);
    }
}

// All outputs of some neighbouring tiles.
template <int kSlices, class Kind> void sweep_tiles(const TransformedStrip<Kind>& work, int position, int length) {
    const auto& sweep = work.kind.sweep;
    const int vectors = (length + kLanes - 1) / kLanes, out_slices = sweep.out_slice_step != 0 ? 2 : 1;
    // Done once for all output channels, which share the transformed input.
    transform_inputs<kSlices>(work, position, length);
    for (int c = 0; c < sweep.out_channels;) {
        const int channels = channels_for(sweep.out_channels - c);
        multiply_tiles(work, vectors, c, channels);
        for (int i = 0; i < channels; ++i, ++c) {
            for (int z = 0; z < out_slices; ++z) {
                // Both output slices come from the same products, but share the rows, so each
                // slice is placed before the next one is made.
                transform_outputs<kSlices>(work, work.products + i * kTiles, vectors, c, z);
                place_rows(work, position, length, c, z);
            }
        }
    }
}

template <class Kind, class Fill>
void sweep_transformed(const Kind& kind, const TransformPlan& plan, std::byte* scratch, const Fill& fill) {
    using Unit = typename Kind::Unit;
    const StripPlan& strip = plan.strip;
    const auto part = [&](std::ptrdiff_t offset) { return reinterpret_cast<Unit*>(scratch + offset); };
    TransformedStrip<Kind> work{
        kind, plan, 0, part(strip.strip), part(plan.values), part(plan.products), part(plan.rows), {}};
    // The window of plan.tiles must be 4 by 4, as there is room for 16 taps. Only their strip
    // offsets are used; multiply_tiles finds the weights itself.
    list_taps(plan.tiles, strip, 1, work.taps);
    for (int y = 0; y < plan.tiles.out_height; y += strip.rows) {
        const int rows = least(strip.rows, plan.tiles.out_height - y);
        fill_slices(kind.sweep, plan, work.strip,
                    [&](const auto& tiles, const auto* in, Unit* to) { fill(tiles, in, y, rows, to); });
        work.first_row = y;
        // The places between rows are computed along with the tiles, and each_piece drops them: 3
        // rows of 10 tiles at a pitch of 12 make 34 positions.
        const int all_tiles = (rows - 1) * strip.pitch + plan.tiles.out_width;
        for (int position = 0; position < all_tiles; position += kTiles) {
            const int length = least(kTiles, all_tiles - position);
            // Any count other than 1 is handled as four slices, so the plan has to provide exactly
            // 1 or 4.
            if (plan.slices == 1) {
                sweep_tiles<1>(work, position, length);
            } else {
                sweep_tiles<4>(work, position, length);
            }
        }
    }
}

void sweep_transformed_floats(const FloatSweep& sweep, const TransformPlan& plan, std::byte* scratch) {
    sweep_transformed(TransformedFloats{sweep}, plan, scratch,
                      [&](const FloatSweep& tiles, const float* in, int y, int rows, float* to) {
                          fill_strip(tiles, plan.strip, in, y, rows, to);
                      });
}

void sweep_transformed_bytes(const ByteSweep& sweep, const TransformPlan& plan, std::byte* scratch) {
    // Filling from bytes takes a byte area of its own in the scratch memory, besides the strip of
    // 32-bit units.
    auto* const lines = reinterpret_cast<std::uint8_t*>(scratch + plan.strip.lines);
    sweep_transformed(TransformedBytes{sweep}, plan, scratch,
                      [&](const ByteSweep& tiles, const std::uint8_t* in, int y, int rows, std::int32_t* to) {
                          fill_strip<2>(tiles, plan.strip, in, false, y, rows, lines, to);
                      });
}

} // namespace nyxe::engine::NYXE_VECTORS
