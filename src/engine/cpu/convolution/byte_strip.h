// Copies input rows of bytes into a strip, as the units that one lane multiplies at once.
#pragma once

#include "engine/cpu/convolution/tile.h"

namespace nyxe::engine::NYXE_VECTORS {

// The input rows of a strip with their borders, one plane after another.
struct ByteLines {
    std::uint8_t* data;
    int length, count; // of a line, and of a plane's lines
};

void copy_lines(const ByteSweep& sweep, const std::uint8_t* in, int plane, int y, const ByteLines& lines,
                std::uint8_t* to) {
    const int before = least(most(sweep.left, 0), lines.length);
    const int within = least(lines.length - before, sweep.width), after = lines.length - before - within;
    for (int i = 0; i < lines.count; ++i, ++y, to += lines.length) {
        const std::uint8_t* row = input_row(sweep, in, plane, y);
        if (row == nullptr) {
            std::memset(to, sweep.border_value, static_cast<std::size_t>(lines.length));
            continue;
        }
        copy(row, to + before, within);
        if (sweep.border == Border::kConstant) {
            for (int x = 0; x < before; ++x) to[x] = sweep.border_value;
            for (int x = 0; x < after; ++x) to[before + within + x] = sweep.border_value;
        } else {
            for (int x = 0; x < before; ++x) to[x] = row[inside(x - before, sweep.width, sweep.border)];
            for (int x = 0; x < after; ++x) {
                to[before + within + x] = row[inside(within + x, sweep.width, sweep.border)];
            }
        }
    }
}

// Units of one row. They are written by sixteen, beyond the row's end, where the next one follows.
template <int kUnit, int kStride>
NYXE_INLINE void join_row(const std::uint8_t* const* lanes, int stride, int count, std::int32_t* to) {
    for (int at = 0; at < count; at += 16) {
        Bytes bytes[kUnit];
        for (int i = 0; i < kUnit; ++i) {
            if constexpr (kStride > 0) {
                bytes[i] = take<kStride>(lanes[i] + at * kStride);
            } else {
                alignas(16) std::uint8_t picked[16];
                for (int x = 0; x < 16; ++x) picked[x] = at + x < count ? lanes[i][(at + x) * stride] : std::uint8_t{0};
                bytes[i] = take<1>(picked);
            }
        }
        join<kUnit>(bytes, to + at);
    }
}

// `followed` says that other planes lie behind the group's, so that a few bytes past its end can be read.
template <int kUnit>
void fill_strip(const ByteSweep& sweep, const StripPlan& plan, const std::uint8_t* in, bool followed, int first_row,
                int rows, std::uint8_t* buffer, std::int32_t* strip) {
    const int used_rows = rows + plan.plane_rows - plan.rows, planes = sweep.channels * sweep.slices;
    const ByteLines lines = {buffer, plan.line, (used_rows - 1) * sweep.stride_y + plan.phases_y};
    const std::ptrdiff_t phase_size = std::ptrdiff_t{plan.plane_rows} * plan.pitch;
    // Rows without a border are taken from where they are.
    const int top = first_row * sweep.stride_y - sweep.top;
    const bool inner = sweep.slice_index == nullptr && sweep.slices == 1 && sweep.left == 0 &&
                       plan.line <= sweep.width && top >= 0 && top + lines.count <= sweep.height &&
                       sweep.channel_step >= 64;
    for (int p = 0; p < plan.planes; ++p) {
        const std::uint8_t* sources[kUnit];
        const bool direct = inner && !plan.units_of_taps && ((p + 1) * kUnit < planes || followed);
        const std::ptrdiff_t line_step = direct ? sweep.row_step : lines.length;
        for (int lane = 0; lane < kUnit; ++lane) {
            // Lanes without a plane have no weight either.
            const int plane = p * kUnit + lane;
            std::uint8_t* to = lines.data + std::ptrdiff_t{lane} * lines.count * lines.length;
            const bool another = !plan.units_of_taps && plane < planes;
            if (direct) {
                sources[lane] = in + least(plane, planes - 1) * sweep.channel_step + top * sweep.row_step;
                continue;
            }
            if (lane == 0 || another) copy_lines(sweep, in, plane, top, lines, to);
            sources[lane] = another ? to : lines.data + (plan.units_of_taps ? lane * sweep.taps.column_step : 0);
        }
        std::int32_t* to = strip + p * plan.plane_size;
        for (int phase = 0; phase < plan.phases_y * plan.phases_x; ++phase, to += phase_size) {
            for (int i = 0; i < used_rows; ++i) {
                const int line = i * sweep.stride_y + phase / plan.phases_x;
                const std::uint8_t* lanes[kUnit];
                for (int lane = 0; lane < kUnit; ++lane) {
                    lanes[lane] = sources[lane] + line * line_step + phase % plan.phases_x;
                }
                std::int32_t* row = to + std::ptrdiff_t{i} * plan.pitch;
                switch (sweep.stride_x) {
                case 1: join_row<kUnit, 1>(lanes, 1, plan.pitch, row); break;
                case 2: join_row<kUnit, 2>(lanes, 2, plan.pitch, row); break;
                default: join_row<kUnit, 0>(lanes, sweep.stride_x, plan.pitch, row); break;
                }
            }
        }
    }
}

} // namespace nyxe::engine::NYXE_VECTORS
