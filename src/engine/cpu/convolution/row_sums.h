// Windows over a single channel, as depthwise layers have them: several output rows at once, since each input row
// serves as many as the window is high. The input is read where it stands, with zeros around it.
#pragma once

#include "engine/cpu/convolution/float_tile.h"

namespace nyxe::engine::NYXE_VECTORS {

inline constexpr int kRowsTogether = 4;

// Height and stride of the windows of a depthwise layer, as two digits, if it is one.
NYXE_INLINE int row_window(const Sweep& sweep) {
    // The kernels below keep one sum per output and read one plane, so more channels, slices or
    // indirect slices rule them out. They also have one stride for both axes, adjacent taps and
    // adjacent outputs, and their weight array has room for 7 columns.
    const bool single = sweep.channels == 1 && sweep.out_channels == 1 && sweep.slices == 1 &&
                        sweep.slice_index == nullptr && sweep.pair_weight == 0;
    const bool even = sweep.taps.row_step == 1 && sweep.taps.column_step == 1 && sweep.stride_x == sweep.stride_y;
    return single && even && sweep.out_column_step == 1 && sweep.taps.columns <= 7
               ? sweep.taps.rows * 10 + sweep.stride_y
               : 0;
}

// What the steps of one channel share. sweep_channels sets the weights, bias, activation and
// output for each channel; sweep_rows then refills `rows` and moves `out` on for every four output
// rows.
struct RowWork {
    const FloatSweep& sweep;
    FloatActivation activation; // of this channel
    float weights[7 * 7];       // column by column
    float start;
    const float* rows[(kRowsTogether - 1) * 2 + 7]; // of the input; null: zeros
    float* out;
};

// Adds one column of the window, or two. These have sums of their own: a single one would wait for itself. `first` is
// the input column under the column's first output; `whole` says that no zeros are among the values.
template <int Height, int Stride, int Vectors, int Columns>
NYXE_INLINE void add_columns(const RowWork& work, int first, int j, bool whole, Floats* sums) {
    Floats factors[Columns * Height];
    repeat<Columns * Height>(NYXE_STEP(i) { factors[i] = held(all(work.weights[j * Height + i])); });
    // With stride 2, the even elements of two neighbouring vectors belong to one tap column and
    // the odd ones to the next, so both columns use the same loads. With stride 1 each column has
    // its own loads, one element further on. For 4 lanes, two vectors and two columns these begin
    // at 0, 4, 1 and 5 from `first`.
    constexpr int kLoads = Vectors * (Stride == 2 ? 2 : Columns);
    const auto place = [&](int i) {
        return Stride == 2 ? first + i * kLanes : first + i / Vectors + i % Vectors * kLanes;
    };
    Part parts[kLoads];
    // These depend on the column alone, so they are found once for all rows.
    repeat<kLoads>(NYXE_STEP(i) { parts[i] = part(place(i), work.sweep.width); });
    repeat<(kRowsTogether - 1) * Stride + Height>(NYXE_STEP(y) {
        const float* row = work.rows[y];
        // A row of zeros adds nothing to the sums. This leaves the step for this row, and the
        // others go on.
        if (row == nullptr) return;
        Floats values[kLoads];
        repeat<kLoads>(NYXE_STEP(i) { values[i] = whole ? load(row + place(i)) : load(row + place(i), parts[i]); });
        if constexpr (Stride == 2) {
            // The copy is needed because the results go back into `values`, where the first odd
            // vector can overwrite a load that a later step still reads.
            Floats pairs[kLoads];
            repeat<kLoads>(NYXE_STEP(i) { pairs[i] = values[i]; });
            repeat<Vectors>(NYXE_STEP(v) {
                values[v] = even(pairs[2 * v], pairs[2 * v + 1]);
                if (Columns == 2) values[Vectors + v] = odd(pairs[2 * v], pairs[2 * v + 1]);
            });
        }
        repeat<Columns * Vectors>(NYXE_STEP(i) { values[i] = held(values[i]); });
        repeat<kRowsTogether>(NYXE_STEP(r) {
            // One input row is a different tap for each output row. With height 3 and stride 1,
            // row 2 is tap 2 of output 0, tap 1 of output 1 and tap 0 of output 2, while output 3
            // does not use it.
            const int tap = y - r * Stride;
            if (tap < 0 || tap >= Height) return;
            repeat<Columns * Vectors>(NYXE_STEP(i) {
                Floats& sum = sums[r * 2 * Vectors + i];
                sum = add_product(sum, values[i], factors[i / Vectors * Height + tap]);
            });
        });
    });
}

template <int Height, int Stride, int Vectors, bool kWhole>
void sum_rows(const RowWork& work, int first, float* out, std::ptrdiff_t out_step) {
    Floats sums[kRowsTogether * 2 * Vectors];
    // Each output row has two sets of sums, one per column of a pair. The bias goes into the first
    // set only, as the two are added at the end and it would count twice.
    repeat<kRowsTogether * 2 * Vectors>(
        NYXE_STEP(i) { sums[i] = all(i % (2 * Vectors) < Vectors ? work.start : 0.0F); });
    const int columns = work.sweep.taps.columns;
    int j = 0;
    for (; j + 2 <= columns; j += 2) add_columns<Height, Stride, Vectors, 2>(work, first + j, j, kWhole, sums);
    // The last column of an odd width: 3 columns are a pair and a single one, which adds to the
    // first set.
    if (j < columns) add_columns<Height, Stride, Vectors, 1>(work, first + j, j, kWhole, sums);
    const bool activates = work.activation.code > 0;
    repeat<kRowsTogether>(NYXE_STEP(r) {
        repeat<Vectors>(NYXE_STEP(v) {
            Floats value = add(sums[r * 2 * Vectors + v], sums[(r * 2 + 1) * Vectors + v]);
            if (activates) value = activate(value, work.activation, 0);
            store(out + r * out_step + v * kLanes, value);
        });
    });
}

template <int Height, int Stride, int Vectors>
NYXE_INLINE void sum_rows(const RowWork& work, int x, float* out, std::ptrdiff_t out_step) {
    const int first = x * Stride - work.sweep.left;
    // The bound covers the widest read of any column. With 3 taps, stride 1 and two vectors of 8
    // lanes, 19 input columns from `first` on must exist; otherwise the slower loads that put
    // zeros outside are used.
    const bool whole = first >= 0 && first + work.sweep.taps.columns + Stride * Vectors * kLanes <= work.sweep.width;
    return whole ? sum_rows<Height, Stride, Vectors, true>(work, first, out, out_step)
                 : sum_rows<Height, Stride, Vectors, false>(work, first, out, out_step);
}

// One channel.
template <int Height, int Stride> void sweep_rows(RowWork& work, const float* plane) {
    const FloatSweep& sweep = work.sweep;
    const int width = sweep.out_width;
    const std::ptrdiff_t out_step = sweep.out_row_step;
    for (int y = 0; y < sweep.out_height; y += kRowsTogether, work.out += kRowsTogether * out_step) {
        // The last round may have fewer than four rows. All four are still computed, but into the
        // buffer, and just these are copied out.
        const int here = least(kRowsTogether, sweep.out_height - y);
        for (int i = 0; i < (kRowsTogether - 1) * Stride + Height; ++i) {
            const int row = y * Stride - sweep.top + i;
            work.rows[i] = row >= 0 && row < sweep.height ? plane + row * sweep.row_step : nullptr;
        }
        for (int x = 0; x < width;) {
            const int vectors = width - x >= 2 * kLanes ? 2 : 1;
            // A last incomplete vector is moved back to end at the edge. With width 19 and 8
            // lanes, x = 16 begins at 11 and computes 11 to 15 again, which gives the same values
            // as long as the output does not overlap the input.
            const int begin = vectors == 1 && width >= kLanes ? least(x, width - kLanes) : x;
            // Testing one vector is enough, since two are chosen only when both fit.
            const bool fits = here == kRowsTogether && begin + kLanes <= width;
            alignas(64) float buffer[kRowsTogether * 2 * kLanes];
            float* to = fits ? work.out + begin : buffer;
            const std::ptrdiff_t step = fits ? out_step : vectors * kLanes;
            if (vectors == 2) {
                sum_rows<Height, Stride, 2>(work, begin, to, step);
            } else {
                sum_rows<Height, Stride, 1>(work, begin, to, step);
            }
            for (int r = 0; r < here && !fits; ++r) {
                copy(buffer + r * step, work.out + r * out_step + begin, least(vectors * kLanes, width - begin));
            }
            x = begin + vectors * kLanes;
        }
    }
}

using SweepRows = void (*)(RowWork&, const float*);

// Null when the window is none of these.
SweepRows find_rows(const FloatSweep& sweep) {
    // Rows and columns outside are taken as zeros throughout, so no other border can be served.
    if (sweep.border != Border::kConstant || sweep.border_value != 0) return nullptr;
    switch (row_window(sweep)) {
    case 31: return sweep_rows<3, 1>;
    case 32: return sweep_rows<3, 2>;
    case 51: return sweep_rows<5, 1>;
    case 52: return sweep_rows<5, 2>;
    case 71: return sweep_rows<7, 1>;
    case 72: return sweep_rows<7, 2>;
    default: return nullptr;
    }
}

// All channels of a depthwise layer.
void sweep_channels(const FloatSweep& sweep, SweepRows sweep_rows) {
    RowWork work{sweep, sweep.activation, {}, 0, {}, nullptr};
    for (int c = 0; c < sweep.groups; ++c) {
        const TapGrid& taps = sweep.taps;
        const int step = weight_step(sweep.weights, c);
        // The weights are gathered column by column, the order in which add_columns reads them,
        // whatever their steps in memory are.
        const float* column = weight_row(sweep.weights, c) + taps.first_weight * step;
        float* to = work.weights;
        for (int j = 0; j < taps.columns; ++j, column += taps.weight_column_step * step) {
            for (int i = 0; i < taps.rows; ++i) *to++ = column[i * taps.weight_row_step * step];
        }
        work.start = sweep.bias != nullptr ? sweep.bias[c] : 0.0F;
        // The pointer moves to this channel's slope because the kernels activate with channel
        // index 0.
        if (sweep.activation.slopes != nullptr) work.activation.slopes = sweep.activation.slopes + c;
        // Set anew for each channel, as sweep_rows has moved it past the previous one.
        work.out = sweep.out + c * sweep.out_channel_step;
        sweep_rows(work, sweep.in + c * sweep.channel_step);
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
