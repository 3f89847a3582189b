// Windows over a single channel, as depthwise layers have them: several output rows at once, since each input row
// serves as many as the window is high. Their strip holds padded rows; at a stride of two, first their even columns,
// then the odd ones.
#pragma once

#include "engine/cpu/convolution/float_tile.h"

namespace nyxe::NYXE_VECTORS {

struct RowWork {
    const FloatSweep& sweep;
    FloatActivation activation; // of this channel
    const float* weights;
    float start;
    const float* in;            // the first window's corner
    std::ptrdiff_t pitch, odds; // from row to row, and from a row's even columns to its odd ones
    float* out;
    const float* next; // what the next rows and channels are made of
};

inline constexpr int kRowsTogether = 4;

// Adds one column of the window, or two. These have sums of their own: a single one would wait for itself.
template <int Height, int Stride, int Vectors, int Columns>
NYXE_INLINE void add_columns(const RowWork& work, int x, int j, Floats* sums) {
    const TapGrid& taps = work.sweep.taps;
    const float* weight = work.weights + taps.first_weight + j * taps.weight_column_step;
    Floats factors[Columns * Height];
    repeat<Columns>(NYXE_STEP(c) {
        repeat<Height>(NYXE_STEP(i) {
            factors[c * Height + i] = held(all(weight[c * taps.weight_column_step + i * taps.weight_row_step]));
        });
    });
    // Columns are taken from an even one on.
    const float* column = work.in + x + j / Stride;
    const std::ptrdiff_t next = Stride == 1 ? 1 : work.odds;
    repeat<(kRowsTogether - 1) * Stride + Height>(NYXE_STEP(y) {
        const float* from = column + y * work.pitch;
        Floats values[Columns * Vectors];
        repeat<Columns * Vectors>(
            NYXE_STEP(i) { values[i] = held(load(from + i / Vectors * next + i % Vectors * kLanes)); });
        repeat<kRowsTogether>(NYXE_STEP(r) {
            const int tap = y - r * Stride;
            if (tap < 0 || tap >= Height) return;
            repeat<Columns * Vectors>(NYXE_STEP(i) {
                Floats& sum = sums[r * 2 * Vectors + i];
                sum = add_product(sum, values[i], factors[i / Vectors * Height + tap]);
            });
        });
    });
}

template <int Height, int Stride, int Vectors>
void sum_rows(const RowWork& work, int x, float* out, std::ptrdiff_t out_step) {
    Floats sums[kRowsTogether * 2 * Vectors];
    repeat<kRowsTogether * 2 * Vectors>(
        NYXE_STEP(i) { sums[i] = all(i % (2 * Vectors) < Vectors ? work.start : 0.0F); });
    const int columns = work.sweep.taps.columns;
    int j = 0;
    for (; j + 2 <= columns; j += 2) add_columns<Height, Stride, Vectors, 2>(work, x, j, sums);
    if (j < columns) add_columns<Height, Stride, Vectors, 1>(work, x, j, sums);
    const bool activates = work.activation.code > 0;
    repeat<kRowsTogether>(NYXE_STEP(r) {
        repeat<Vectors>(NYXE_STEP(v) {
            Floats value = add(sums[r * 2 * Vectors + v], sums[(r * 2 + 1) * Vectors + v]);
            if (activates) value = activate(value, work.activation, 0);
            store(out + r * out_step + v * kLanes, value);
        });
    });
}

template <int Height, int Stride> void sweep_rows(RowWork work, int rows) {
    const int width = work.sweep.out_width;
    const std::ptrdiff_t out_step = work.sweep.out_row_step;
    for (; rows > 0; rows -= kRowsTogether) {
        const int here = least(kRowsTogether, rows);
        // Memory works on the next channel while the registers work on this one.
        const std::ptrdiff_t ahead = kRowsTogether * Stride * work.sweep.row_step;
        for (std::ptrdiff_t i = 0; i < ahead; i += 16) __builtin_prefetch(work.next + i, 0, 2);
        work.next += ahead;
        for (int x = 0; x < width;) {
            const int vectors = width - x >= 2 * kLanes ? 2 : 1;
            const int begin = vectors == 1 && width >= kLanes ? least(x, width - kLanes) : x;
            const bool whole = here == kRowsTogether && begin + kLanes <= width;
            alignas(64) float buffer[kRowsTogether * 2 * kLanes];
            float* to = whole ? work.out + begin : buffer;
            const std::ptrdiff_t step = whole ? out_step : vectors * kLanes;
            if (vectors == 2) {
                sum_rows<Height, Stride, 2>(work, begin, to, step);
            } else {
                sum_rows<Height, Stride, 1>(work, begin, to, step);
            }
            if (!whole) {
                for (int r = 0; r < here; ++r) {
                    copy(buffer + r * step, work.out + r * out_step + begin, least(vectors * kLanes, width - begin));
                }
            }
            x = begin + vectors * kLanes;
        }
        work.in += kRowsTogether * Stride * work.pitch;
        work.out += kRowsTogether * out_step;
    }
}

using SweepRows = void (*)(RowWork, int);

// Null when the window is none of these.
SweepRows find_rows(const Sweep& sweep) {
    const bool single = sweep.channels == 1 && sweep.out_channels == 1 && sweep.slices == 1;
    if (!single || sweep.taps.row_step != 1 || sweep.taps.column_step != 1 || sweep.stride_x != sweep.stride_y ||
        sweep.out_column_step != 1 || sweep.border != Border::kConstant || sweep.width < kLanes)
        return nullptr;
    switch (sweep.taps.rows * 10 + sweep.stride_y) {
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
void sweep_channels(const FloatSweep& sweep, const StripPlan& plan, SweepRows sweep_rows, float* strip) {
    const int stride = sweep.stride_y, pitch = plan.pitch, used = sweep.out_width + (sweep.taps.columns - 1) / stride;
    // The input's first value stands at the start of a cache line, behind the border.
    const int first = 16 - sweep.left / stride % 16, second = 16 - (sweep.left + 1) / 2 % 16;
    const bool swapped = stride == 2 && sweep.left % 2 != 0;
    strip += (64 - reinterpret_cast<std::uintptr_t>(strip) % 64) % 64 / sizeof(float) + (swapped ? second : first);
    const std::ptrdiff_t odds = pitch + (swapped ? first - second : second - first);
    RowWork work{sweep, sweep.activation, nullptr, 0, strip, pitch * stride, odds, nullptr, nullptr};
    const SplitRows split(sweep, used, odds, true);
    for (int c = 0; c < sweep.groups; ++c) {
        const float* plane = sweep.in + c * sweep.channel_step;
        work.weights = weight_row(sweep.weights, c);
        work.start = sweep.bias != nullptr ? sweep.bias[c] : 0.0F;
        if (sweep.activation.slopes != nullptr) work.activation.slopes = sweep.activation.slopes + c;
        for (int y = 0; y < sweep.out_height; y += plan.rows) {
            const int rows = least(plan.rows, sweep.out_height - y);
            const int lines = (rows - 1) * stride + sweep.taps.rows;
            for (int i = 0; i < lines; ++i) {
                float* to = strip + i * work.pitch;
                const int line = y * stride + i - sweep.top;
                if (stride == 1) {
                    fill_row(sweep, plane, line, used, to);
                } else {
                    split.fill_row(plane, line, to);
                }
            }
            work.out = sweep.out + c * sweep.out_channel_step + y * sweep.out_row_step;
            work.next = plane + sweep.channel_step + y * stride * sweep.row_step;
            sweep_rows(work, rows);
        }
    }
}

} // namespace nyxe::NYXE_VECTORS
