// Copies input rows of floats into a strip.
#pragma once

#include "engine/cpu/convolution/tile.h"

namespace nyxe::NYXE_VECTORS {

// Rows of a plane for any stride and border.
void fill_any(const FloatSweep& sweep, const StripPlan& plan, const float* in, int p, int y, int rows, float* to) {
    const std::ptrdiff_t phase_size = std::ptrdiff_t{plan.plane_rows} * plan.pitch;
    for (int i = 0; i < rows; ++i, y += sweep.stride_y, to += plan.pitch) {
        const float* row = input_row(sweep, in, p, y);
        for (int phase = 0; phase < plan.phases_x; ++phase) {
            for (int x = 0; x < plan.pitch; ++x) {
                const int column = inside(x * sweep.stride_x + phase - sweep.left, sweep.width, sweep.border);
                to[phase * phase_size + x] = row == nullptr || column < 0 ? sweep.border_value : row[column];
            }
        }
    }
}

// Rows of a plane at a stride of one or two, within a border of one value: `to` takes the columns that the even ones of
// the padded row give, `odds` the others.
template <int Stride>
NYXE_INLINE void fill_rows(const FloatSweep& sweep, const float* plane, int y, int rows, int pitch, float* to,
                           float* odds) {
    const int left = sweep.left, width = sweep.width, height = sweep.height, step = sweep.stride_y;
    const std::ptrdiff_t row_step = sweep.row_step;
    const float value = sweep.border_value;
    const int begin = least((left + Stride - 1) / Stride, pitch);
    const int end = most(begin, least(pitch, (width + left) / Stride));
    for (int i = 0; i < rows; ++i, y += step, to += pitch) {
        const bool outside = y < 0 || y >= height;
        const float* row = plane + (outside ? 0 : y) * row_step - left;
        const auto edge = [&](int from, int until) {
            for (int x = from; x < until; ++x) {
                const int column = Stride * x - left;
                to[x] = outside || column < 0 || column >= width ? value : row[Stride * x];
                if (Stride == 2 && odds != nullptr) {
                    odds[x] = outside || column < -1 || column + 1 >= width ? value : row[Stride * x + 1];
                }
            }
        };
        if (outside || end - begin < kLanes) {
            edge(0, pitch);
        } else {
            edge(0, begin);
            for (int at = begin; at < end; at += kLanes) {
                if (at > end - kLanes) at = end - kLanes; // the last vector lies over part of the one before
                const Floats first = load(row + Stride * at);
                if constexpr (Stride == 1) {
                    store(to + at, first);
                } else {
                    const Floats second = load(row + Stride * at + kLanes);
                    store(to + at, even(first, second));
                    if (odds != nullptr) store(odds + at, odd(first, second));
                }
            }
            edge(end, pitch);
        }
        if (Stride == 2 && odds != nullptr) odds += pitch;
    }
}

// Whether the strip holds the rows of the input as they stand there.
NYXE_INLINE bool is_dense(const Sweep& sweep, const StripPlan& plan) {
    return sweep.slice_index == nullptr && sweep.stride_x == 1 && sweep.stride_y == 1 && sweep.left == 0 &&
           plan.pitch == sweep.row_step && plan.pitch == sweep.width && sweep.top == 0 &&
           plan.plane_rows - plan.rows + sweep.out_height <= sweep.height;
}

void fill_strip(const FloatSweep& sweep, const StripPlan& plan, const float* in, int first_row, int rows,
                float* strip) {
    const int used_rows = rows + plan.plane_rows - plan.rows;
    const std::ptrdiff_t phase_size = std::ptrdiff_t{plan.plane_rows} * plan.pitch;
    const int top = first_row * sweep.stride_y - sweep.top;
    const bool plain = sweep.slice_index == nullptr && sweep.border == Border::kConstant && sweep.left >= 0;
    const bool dense = is_dense(sweep, plan);
    for (int p = 0; p < plan.planes; ++p) {
        float* to = strip + p * plan.plane_size;
        const float* plane = in + p * sweep.channel_step;
        if (dense) {
            copy(plane + top * sweep.row_step, to, used_rows * plan.pitch);
            continue;
        }
        for (int phase = 0; phase < plan.phases_y; ++phase, to += plan.phases_x * phase_size) {
            if (plain && sweep.stride_x == 1) {
                fill_rows<1>(sweep, plane, top + phase, used_rows, plan.pitch, to, nullptr);
            } else if (plain && sweep.stride_x == 2) {
                float* odds = plan.phases_x == 2 ? to + phase_size : nullptr;
                fill_rows<2>(sweep, plane, top + phase, used_rows, plan.pitch, to, odds);
            } else {
                fill_any(sweep, plan, in, p, top + phase, used_rows, to);
            }
        }
    }
}

} // namespace nyxe::NYXE_VECTORS
