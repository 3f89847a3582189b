// Sums of a block of neighbouring positions for several output channels, for the vectors of one kind of processor: see
// vector.h on what must not stand here.
#pragma once

#include <cstring>

#include "engine/cpu/convolution/byte_vector.h"
#include "engine/cpu/convolution/strip.h"

namespace nyxe::engine::NYXE_VECTORS {

#define NYXE_INLINE [[gnu::always_inline]] inline

NYXE_INLINE int least(int a, int b) { return a < b ? a : b; }
NYXE_INLINE int most(int a, int b) { return a > b ? a : b; }

// Distance between a channel's successive weights: within a group the weights of the other three
// channels lie in between.
template <class T> NYXE_INLINE int weight_step(const WeightRows<T>& weights, int channel) {
    return channel < weights.grouped ? 4 : 1;
}
// With 8 grouped channels, channel 6 starts 2 elements into the second group, and channel 9 starts
// one single_size behind both groups. Reading on from there takes weight_step, so the two must
// agree on which channels are grouped.
template <class T> NYXE_INLINE const T* weight_row(const WeightRows<T>& weights, int channel) {
    return channel < weights.grouped ? weights.data + channel / 4 * weights.group_size + channel % 4
                                     : weights.data + weights.grouped / 4 * weights.group_size +
                                           (channel - weights.grouped) * weights.single_size;
}

// border_index is only asked about places outside; a constant border gives -1 without a call.
NYXE_INLINE int inside(int index, int size, Border border) {
    return index >= 0 && index < size ? index : border == Border::kConstant ? -1 : border_index(index, size, border);
}

// Channels of the output as it is, where the sums count them twice.
NYXE_INLINE int own_channel(const Sweep& sweep, int channel) { return sweep.pair_weight != 0 ? channel / 2 : channel; }
NYXE_INLINE int own_weight(const Sweep& sweep, int channel) { return sweep.pair_weight * (channel % 2); }

// Rows are short: a call for each one would cost more than the copy.
template <class T> NYXE_INLINE void copy(const T* from, T* to, int count) {
    constexpr int kStep = kLanes * 4 / static_cast<int>(sizeof(T));
    const auto move = [&](int at) {
        store(reinterpret_cast<std::int32_t*>(to + at), load(reinterpret_cast<const std::int32_t*>(from + at)));
    };
    // A whole vector would run past the end of both buffers here. The count is held at 0 or above,
    // because a negative one would turn into a huge size.
    if (count < kStep) {
        std::memcpy(to, from, static_cast<std::size_t>(most(count, 0)) * sizeof(T));
        return;
    }
    // The last vector is set back to end exactly at count, and may overlap the one before: with 8
    // elements to a vector and a count of 20, the moves start at 0, 8 and 12.
    for (int at = 0; at < count - kStep; at += kStep) move(at);
    move(count - kStep);
}

// The row of an input plane, counted through channels and slices, or null where it is border.
template <class T> NYXE_INLINE const T* input_row(const Sweep& sweep, const T* in, int plane, int y) {
    const int row = inside(y, sweep.height, sweep.border);
    if (row < 0) return nullptr;
    if (sweep.slices == 1 && sweep.slice_index == nullptr)
        return in + plane * sweep.channel_step + row * sweep.row_step;
    // Slices count fastest: with 3 slices, plane 7 is slice 1 of channel 2. A lone slice that has
    // an index comes this way too, which is how fill_slices marks a whole slice as border.
    const int slice = plane % sweep.slices;
    const int source = sweep.slice_index != nullptr ? sweep.slice_index[slice] : slice;
    if (source < 0) return nullptr;
    return in + plane / sweep.slices * sweep.channel_step + source * sweep.slice_step + row * sweep.row_step;
}

struct TapOffset {
    std::int32_t strip, weight;
};

struct FloatWork {
    using Unit = float;
    using Vector = Floats;
    static constexpr bool kActivates = true;
    static Floats add(Floats sum, Floats value, Floats factor) { return add_product(sum, value, factor); }
};
struct ByteWork {
    using Unit = std::int32_t;
    using Vector = Ints;
    static constexpr bool kActivates = false;
    static Ints add(Ints sum, Ints value, Ints factor) { return add_product(sum, value, factor); }
};
struct PairWork : ByteWork {
    static Ints add(Ints sum, Ints value, Ints factor) { return add_pairs(sum, value, factor); }
};

// A block of neighbouring positions for several output channels.
template <class Work> struct Tile {
    using Unit = typename Work::Unit;
    const Unit* in;
    std::ptrdiff_t plane_size;
    int planes;
    const TapOffset* taps;
    int tap_count;
    // One pointer for each channel of the tile, so kMostChannels must not exceed 8. The same holds
    // for start, the value that each channel's sum begins with.
    const Unit* weights[8];
    std::ptrdiff_t weight_plane;
    Unit start[8];
    Unit* out;
    std::ptrdiff_t out_step;
    FloatActivation activation;
};

// Code 0 must not come here, as it would be clamped like 1 and 2; callers test for it first. With
// the default top, the upper bound changes no finite value. Missing slopes count as 0.
NYXE_INLINE Floats activate(Floats value, const FloatActivation& activation, int channel) {
    if (activation.code == 3) {
        return scale_negative(value, all(activation.slopes != nullptr ? activation.slopes[channel] : 0.0F));
    }
    return smaller(larger(value, all(0.0F)), all(activation.top));
}

// Keeps one running vector for each channel and vector of positions. The input under a tap is
// loaded once and multiplied by one weight of each channel, spread over all lanes. Loads and
// stores take whole vectors, so strip and output need room up to the next multiple of kLanes.
template <class Work, int Channels, int Vectors> void sum(const Tile<Work>& tile) {
    using Vector = typename Work::Vector;
    using Unit = typename Work::Unit;
    Vector sums[Channels * Vectors];
    const Unit* weights[Channels];
    repeat<Channels>(NYXE_STEP(c) {
        weights[c] = tile.weights[c];
        const Vector start = all(tile.start[c]);
        repeat<Vectors>(NYXE_STEP(v) { sums[c * Vectors + v] = start; });
    });
    const Unit* in = tile.in;
    const std::ptrdiff_t plane_size = tile.plane_size, weight_plane = tile.weight_plane;
    const TapOffset* const end = tile.taps + tile.tap_count;
    for (int p = tile.planes; p > 0; --p) {
        for (const TapOffset* tap = tile.taps; tap != end; ++tap) {
            const Unit* from = in + tap->strip;
            const std::ptrdiff_t weight = tap->weight;
            Vector values[Vectors];
            repeat<Vectors>(NYXE_STEP(v) { values[v] = held(load(from + v * kLanes)); });
            repeat<Channels>(NYXE_STEP(c) {
                const Vector factor = held(all(weights[c][weight]));
                repeat<Vectors>(
                    NYXE_STEP(v) { sums[c * Vectors + v] = Work::add(sums[c * Vectors + v], values[v], factor); });
            });
        }
        in += plane_size;
        repeat<Channels>(NYXE_STEP(c) { weights[c] += weight_plane; });
    }
    if constexpr (Work::kActivates) {
        // Only complete sums may be activated, hence after the last plane. Channels count from the
        // first one of the tile, so the slopes must already point there.
        if (tile.activation.code > 0) {
            repeat<Channels>(NYXE_STEP(c) {
                repeat<Vectors>(
                    NYXE_STEP(v) { sums[c * Vectors + v] = activate(sums[c * Vectors + v], tile.activation, c); });
            });
        }
    }
    repeat<Channels>(NYXE_STEP(c) {
        repeat<Vectors>(NYXE_STEP(v) { store(tile.out + c * tile.out_step + v * kLanes, sums[c * Vectors + v]); });
    });
}

inline constexpr int kMostChannels = kAccumulators / 3, kMostVectors = 6;

// Fewer channels leave registers for more vectors.
NYXE_INLINE int vectors_for(int channels) { return least(kAccumulators / channels, kMostVectors); }
NYXE_INLINE int channels_for(int left) { return left >= kMostChannels ? kMostChannels : least(left, 4); }

// How many vectors to take next, so that the tiles of a run are much alike.
NYXE_INLINE int next_vectors(int channels, int length) {
    const int need = (length + kLanes - 1) / kLanes, most_vectors = vectors_for(channels);
    const int tiles = (need + most_vectors - 1) / most_vectors;
    // If 7 vectors are needed and a tile holds 6, two tiles are planned: 4 vectors now and 3 next,
    // instead of 6 and 1. The length must be above 0, or the divisor would be 0.
    return (need + tiles - 1) / tiles;
}

template <class Work, int Channels> NYXE_INLINE void sum_vectors(const Tile<Work>& tile, int vectors) {
    // Caps the larger cases below, so that no tile is instantiated with more sums than
    // kAccumulators. vectors_for keeps to the same limit, so a capped case is not asked for more
    // than it sums.
    constexpr int kMost = kAccumulators / Channels;
    switch (vectors) {
    case 1: return sum<Work, Channels, 1>(tile);
    case 2: return sum<Work, Channels, 2>(tile);
    case 3: return sum<Work, Channels, 3>(tile);
    case 4: return sum < Work, Channels, kMost < 4 ? kMost : 4 > (tile);
    case 5: return sum < Work, Channels, kMost < 5 ? kMost : 5 > (tile);
    default: return sum < Work, Channels, kMost < 6 ? kMost : 6 > (tile);
    }
}

template <class Work> void sum_tile(const Tile<Work>& tile, int channels, int vectors) {
    switch (channels) {
    case 1: return sum_vectors<Work, 1>(tile, vectors);
    case 2: return sum_vectors<Work, 2>(tile, vectors);
    case 3: return sum_vectors<Work, 3>(tile, vectors);
    case 4: return sum_vectors<Work, 4>(tile, vectors);
    // Counts above 4 have to be exactly kMostChannels, as channels_for gives them: this tile reads
    // that many weight pointers.
    default: return sum_vectors<Work, kMostChannels>(tile, vectors);
    }
}

// How the positions of a strip are taken: row by row, or, where rows are too short for vectors, all in one run with the
// columns between them, which are left out of the output.
struct Runs {
    int count, length;
    std::ptrdiff_t strip_step, out_step;
    bool whole; // nothing to leave out
};

NYXE_INLINE Runs plan_runs(const Sweep& sweep, const StripPlan& plan, int rows) {
    const int width = sweep.out_width;
    const bool dense = plan.pitch == width && sweep.out_row_step == width && sweep.out_column_step == 1;
    const int one_run = (rows - 1) * plan.pitch + width;
    const auto cost = [](int length) { return (length + kLanes - 1) / kLanes; };
    // One run must be clearly cheaper in vectors. With 8 lanes, 4 rows of width 3 at a pitch of 5
    // span 18 positions: 3 * 17 = 51 is below 1 * 4 * 16 = 64, so one run it is. Width 16 at a
    // pitch of 18 spans 70 positions, and 9 * 17 = 153 against 128 keeps the rows apart.
    if (dense || cost(one_run) * 17 < cost(width) * rows * 16) return {1, one_run, 0, 0, dense};
    return {rows, width, plan.pitch, sweep.out_row_step, sweep.out_column_step == 1};
}

// Calls write(row, column, from, count) for each piece of a row that `length` positions from `position` on hold.
template <class Write>
NYXE_INLINE void each_piece(const StripPlan& plan, int width, int position, int length, Write&& write) {
    int row = position < plan.pitch ? 0 : position / plan.pitch, column = position - row * plan.pitch;
    for (int from = 0; from < length; ++row, column = 0) {
        // Positions beyond the width are gaps, where valid falls to 0 or below. With a pitch of 5,
        // a width of 3, position 4 and length 7, the first place is a gap; then come write(1, 0,
        // 1, 3) and write(2, 0, 6, 1).
        const int here = least(plan.pitch - column, length - from), valid = least(width - column, here);
        if (valid > 0) write(row, column, from, valid);
        from += here;
    }
}

void list_taps(const Sweep& sweep, const StripPlan& plan, int weight_step, TapOffset* taps) {
    const int tap_step = sweep.taps.column_step * (plan.units_of_taps ? plan.unit : 1);
    for (int i = 0; i < sweep.taps.rows; ++i) {
        for (int j = 0; j < plan.tap_columns; ++j) {
            const int y = i * sweep.taps.row_step, x = j * tap_step;
            // Inputs of the same phase of the stride lie together in the strip, so that
            // neighbouring outputs read neighbouring places at any stride. With strides of 2, the
            // tap at y = 3, x = 2 has phase phases_x and stands at row 1, column 1 of that phase.
            const int phase = y % sweep.stride_y * plan.phases_x + x % sweep.stride_x;
            const int strip = (phase * plan.plane_rows + y / sweep.stride_y) * plan.pitch + x / sweep.stride_x;
            // In a kernel of 3 by 3, tap (1, 2) has weight 5, which is offset 20 at a weight_step
            // of 4. A step of 0 numbers the taps in their own order instead, whatever the kernel's
            // layout.
            const int weight =
                sweep.taps.first_weight + i * sweep.taps.weight_row_step + j * sweep.taps.weight_column_step;
            *taps++ = {strip, weight_step == 0 ? i * plan.tap_columns + j : weight * weight_step};
        }
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
