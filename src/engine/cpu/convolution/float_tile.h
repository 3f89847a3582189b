// Tiles of floats on their way to the output.
#pragma once

#include "engine/cpu/convolution/float_strip.h"

namespace nyxe::engine::NYXE_VECTORS {

struct FloatStrip {
    const FloatSweep& sweep;
    const StripPlan& plan;
    const float* strip;
    Runs runs;
    FloatActivation activation; // with the slopes of the channels at hand
    float* out;                 // of the first channel at hand and the strip's first row
};

// Writes every other value and leaves those between as they are.
NYXE_INLINE void spread(const float* from, int count, float* to) {
    int at = 0;
    for (; at + kLanes < count; at += kLanes) {
        const Floats values = load(from + at);
        float* pairs = to + 2 * at;
        store(pairs, mix(first_pairs(values, values), load(pairs)));
        store(pairs + kLanes, mix(last_pairs(values, values), load(pairs + kLanes)));
    }
    for (; at < count; ++at) to[2 * at] = from[at];
}

// Two rows of sums as the pairs of one row.
NYXE_INLINE void join_pairs(const float* first, const float* second, int count, float* to) {
    int at = 0;
    for (; at + kLanes <= count; at += kLanes) {
        const Floats a = load(first + at), b = load(second + at);
        store(to + 2 * at, first_pairs(a, b));
        store(to + 2 * at + kLanes, last_pairs(a, b));
    }
    for (; at < count; ++at) {
        to[2 * at] = first[at];
        to[2 * at + 1] = second[at];
    }
}

// One tile whose positions all go to the output, or, by way of a buffer, those that belong there.
void place(const FloatStrip& work, Tile<FloatWork>& tile, int channels, int vectors, int position, int length,
           float* out) {
    if (work.runs.whole && length >= vectors * kLanes) {
        tile.out = out;
        tile.out_step = work.sweep.out_channel_step;
        sum_tile(tile, channels, vectors);
        return;
    }
    alignas(64) float sums[kAccumulators * kLanes];
    tile.out = sums;
    tile.out_step = vectors * kLanes;
    sum_tile(tile, channels, vectors);
    const int step = work.sweep.out_column_step;
    each_piece(work.plan, work.sweep.out_width, position, least(length, vectors * kLanes),
               [&](int row, int column, int first, int count) {
                   float* to = work.out + row * work.sweep.out_row_step + column * step;
                   if (work.sweep.pair_weight != 0) {
                       for (int c = 0; c < channels; c += 2, to += work.sweep.out_channel_step) {
                           const float* from = sums + c * tile.out_step + first;
                           join_pairs(from, from + tile.out_step, count, to);
                       }
                       return;
                   }
                   for (int c = 0; c < channels; ++c, to += work.sweep.out_channel_step) {
                       const float* from = sums + c * tile.out_step + first;
                       if (step == 1) {
                           copy(from, to, count);
                       } else if (step == 2) {
                           spread(from, count, to);
                       } else {
                           for (int i = 0; i < count; ++i) to[step * i] = from[i];
                       }
                   }
               });
}

void sweep_strip(const FloatStrip& work, Tile<FloatWork>& tile, int channels) {
    for (int r = 0; r < work.runs.count; ++r) {
        for (int at = 0; at < work.runs.length;) {
            const int left = work.runs.length - at, vectors = next_vectors(channels, left);
            int begin = at;
            // The last tile begins earlier instead of ending outside: some values are computed twice.
            if (left < vectors * kLanes && work.runs.whole && work.runs.length >= vectors * kLanes) {
                begin = work.runs.length - vectors * kLanes;
            }
            tile.in = work.strip + r * work.runs.strip_step + begin;
            place(work, tile, channels, vectors, r * work.plan.pitch + begin, work.runs.length - begin,
                  work.out + r * work.runs.out_step + begin);
            at = begin + vectors * kLanes;
        }
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
