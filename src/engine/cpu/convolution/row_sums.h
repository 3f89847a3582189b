// Windows over a single channel, as depthwise layers have them.
#pragma once

#include "engine/cpu/convolution/float_tile.h"

namespace nyxe::NYXE_VECTORS {

// Windows over a single channel: several output rows at once, since each input row serves as many as the window is
// high.
template <int Height, int Stride, int Vectors>
void sum_rows(const FloatStrip& work, const float* in, const float* weights, float start, float* out,
              std::ptrdiff_t out_step) {
    constexpr int kRows = 4, kInputRows = (kRows - 1) * Stride + Height;
    const StripPlan& plan = work.plan;
    const TapGrid& taps = work.sweep.taps;
    Floats sums[kRows][Vectors];
    for (int r = 0; r < kRows; ++r) {
        for (int v = 0; v < Vectors; ++v) sums[r][v] = all(start);
    }
    const std::ptrdiff_t phase_y = std::ptrdiff_t{plan.phases_x} * plan.plane_rows * plan.pitch;
    for (int j = 0; j < taps.columns; ++j) {
        const int x = j * taps.column_step;
        const float* column = in + std::ptrdiff_t{x % Stride} * plan.plane_rows * plan.pitch + x / Stride;
        Floats factors[Height];
        for (int i = 0; i < Height; ++i) {
            factors[i] = held(all(weights[taps.first_weight + i * taps.weight_row_step + j * taps.weight_column_step]));
        }
#pragma GCC unroll 16
        for (int y = 0; y < kInputRows; ++y) {
            const float* from = column + y % Stride * phase_y + std::ptrdiff_t{y / Stride} * plan.pitch;
            Floats values[Vectors];
            for (int v = 0; v < Vectors; ++v) values[v] = held(load(from + v * kLanes));
#pragma GCC unroll 4
            for (int r = 0; r < kRows; ++r) {
                if (y - r * Stride < 0 || y - r * Stride >= Height) continue;
                for (int v = 0; v < Vectors; ++v) {
                    sums[r][v] = add_product(sums[r][v], values[v], factors[y - r * Stride]);
                }
            }
        }
    }
    for (int r = 0; r < kRows; ++r) {
        for (int v = 0; v < Vectors; ++v) {
            if (work.sweep.activation.code > 0) sums[r][v] = activate(sums[r][v], work.activation, 0);
            store(out + r * out_step + v * kLanes, sums[r][v]);
        }
    }
}

template <int Height, int Stride> void sweep_rows(const FloatStrip& work, int rows, const float* weights, float start) {
    const int width = work.sweep.out_width;
    for (int y = 0; y < rows; y += 4) {
        const float* in = work.strip + std::ptrdiff_t{y} * work.plan.pitch;
        float* out = work.out + y * work.sweep.out_row_step;
        const int here = least(4, rows - y);
        for (int x = 0; x < width;) {
            const int vectors = width - x >= 2 * kLanes ? 2 : 1;
            const int begin = vectors == 1 && width >= kLanes ? least(x, width - kLanes) : x;
            const bool whole = here == 4 && begin + kLanes <= width;
            alignas(64) float buffer[4 * 2 * kLanes];
            float* to = whole ? out + begin : buffer;
            const std::ptrdiff_t step = whole ? work.sweep.out_row_step : vectors * kLanes;
            if (vectors == 2) {
                sum_rows<Height, Stride, 2>(work, in + begin, weights, start, to, step);
            } else {
                sum_rows<Height, Stride, 1>(work, in + begin, weights, start, to, step);
            }
            if (!whole) {
                for (int r = 0; r < here; ++r) {
                    copy(buffer + r * step, out + r * work.sweep.out_row_step + begin,
                         least(vectors * kLanes, width - begin));
                }
            }
            x = begin + vectors * kLanes;
        }
    }
}

using SweepRows = void (*)(const FloatStrip&, int, const float*, float);

SweepRows find_rows(const Sweep& sweep) {
    const bool single = sweep.channels == 1 && sweep.out_channels == 1 && sweep.slices == 1;
    if (!single || sweep.taps.row_step != 1 || sweep.stride_x != sweep.stride_y || sweep.out_column_step != 1)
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

} // namespace nyxe::NYXE_VECTORS
