// Copies input rows of floats into a strip.
#pragma once

#include "engine/cpu/convolution/tile.h"

namespace nyxe::engine::NYXE_VECTORS {

// A row for any stride and border.
void fill_any(const FloatSweep& sweep, const StripPlan& plan, const float* in, int p, int y, float* to) {
    const std::ptrdiff_t phase_size = std::ptrdiff_t{plan.plane_rows} * plan.pitch;
    const float* row = input_row(sweep, in, p, y);
    for (int phase = 0; phase < plan.phases_x; ++phase) {
        for (int x = 0; x < plan.pitch; ++x) {
            const int column = inside(x * sweep.stride_x + phase - sweep.left, sweep.width, sweep.border);
            to[phase * phase_size + x] = row == nullptr || column < 0 ? sweep.border_value : row[column];
        }
    }
}

// Borders mostly have one value or two. Without volatile, the compiler would make a long loop of them.
NYXE_INLINE void fill(float* to, int begin, int end, float value) {
    for (; begin + kLanes <= end; begin += kLanes) store(to + begin, all(value));
    for (volatile float* at = to; begin < end; ++begin) at[begin] = value;
}

// One padded row, whose border has one value.
NYXE_INLINE void fill_row(const FloatSweep& sweep, const float* plane, int y, int pitch, float* to) {
    if (y < 0 || y >= sweep.height) return fill(to, 0, pitch, sweep.border_value);
    const int end = least(pitch, sweep.left + sweep.width);
    fill(to, 0, least(sweep.left, pitch), sweep.border_value);
    fill(to, most(end, 0), pitch, sweep.border_value);
    if (end > sweep.left) copy(plane + y * sweep.row_step, to + sweep.left, end - sweep.left);
}

// Padded rows at a stride of two: every other column goes to the row's first half, those between to its second. The
// input is read from its start on, so it depends on the border's width which of them its first value goes to.
class SplitRows {
public:
    SplitRows(const FloatSweep& sweep, int pitch, std::ptrdiff_t half, bool both)
        : sweep_(sweep), pitch_(pitch), half_(half), both_(both), swapped_(sweep.left % 2 != 0),
          firsts_(part(sweep.left / 2, (sweep.width + 1) / 2)), seconds_(part((sweep.left + 1) / 2, sweep.width / 2)),
          pairs_(least(firsts_.count, seconds_.count)) {}

    NYXE_INLINE void fill_row(const float* plane, int y, float* to) const {
        if (y < 0 || y >= sweep_.height) {
            fill(to, 0, pitch_, sweep_.border_value);
            if (both_) fill(to + half_, 0, pitch_, sweep_.border_value);
            return;
        }
        const float* row = plane + y * sweep_.row_step;
        float *first = to + (swapped_ ? half_ : 0), *second = to + (swapped_ ? 0 : half_);
        if (both_ || !swapped_) place_ends(firsts_, row, first);
        if (both_ || swapped_) place_ends(seconds_, row + 1, second);
        first += firsts_.begin;
        second += seconds_.begin;
        if (pairs_ < kLanes) {
            for (int i = 0; i < pairs_; ++i) {
                if (both_ || !swapped_) first[i] = row[2 * i];
                if (both_ || swapped_) second[i] = row[2 * i + 1];
            }
            return;
        }
        for (int at = 0; at < pairs_; at += kLanes) {
            if (at > pairs_ - kLanes) at = pairs_ - kLanes; // the last vector lies over part of the one before
            const Floats a = load(row + 2 * at), b = load(row + 2 * at + kLanes);
            if (both_ || !swapped_) store(first + at, even(a, b));
            if (both_ || swapped_) store(second + at, odd(a, b));
        }
    }

private:
    struct Part {
        int begin, count;
    };
    NYXE_INLINE Part part(int begin, int count) const { return {begin, most(0, least(count, pitch_ - begin))}; }

    // The border, and the last value if it is not one of a pair.
    NYXE_INLINE void place_ends(const Part& part, const float* row, float* to) const {
        fill(to, 0, least(part.begin, pitch_), sweep_.border_value);
        fill(to, part.begin + part.count, pitch_, sweep_.border_value);
        if (part.count > pairs_) to[part.begin + pairs_] = row[2 * pairs_];
    }

    const FloatSweep& sweep_;
    int pitch_;
    std::ptrdiff_t half_;
    bool both_, swapped_;
    Part firsts_, seconds_;
    int pairs_;
};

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
    const bool plain = sweep.slice_index == nullptr && sweep.border == Border::kConstant;
    const bool dense = is_dense(sweep, plan);
    const SplitRows split(sweep, plan.pitch, phase_size, plan.phases_x == 2);
    for (int p = 0; p < plan.planes; ++p) {
        float* to = strip + p * plan.plane_size;
        const float* plane = in + p * sweep.channel_step;
        if (dense) {
            copy(plane + top * sweep.row_step, to, used_rows * plan.pitch);
            continue;
        }
        // In the order of the input's rows, which memory is fastest at.
        const std::ptrdiff_t phase_y = plan.phases_x * phase_size;
        for (int i = 0; i < used_rows * plan.phases_y; ++i) {
            const int row = i / plan.phases_y, phase = i - row * plan.phases_y, y = top + row * sweep.stride_y + phase;
            float* const line = to + phase * phase_y + std::ptrdiff_t{row} * plan.pitch;
            if (plain && sweep.stride_x == 1) {
                fill_row(sweep, plane, y, plan.pitch, line);
            } else if (plain && sweep.stride_x == 2) {
                split.fill_row(plane, y, line);
            } else {
                fill_any(sweep, plan, in, p, y, line);
            }
        }
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
