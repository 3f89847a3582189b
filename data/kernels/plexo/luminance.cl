// From the RAW frame to the small pictures that the alignment and the motion test look at.
#include "launch.h"
#include "number.clh"
#include "vectors.clh"

// The lens-shading gains come as a grid that spans the frame from edge to edge, with one gain for each position of the
// 2 x 2 cell at every point. Weights and gains are cut to steps as in the correction of frames that are not merged
// here, so that both are equally bright.

// How far the next point of the grid counts, when the point before it is number `left`.
float4 part_of_next(float4 at, int4 left) {
    return 1.0f - convert_float4(convert_int4((convert_float4(left + 1) - at) * 256.0f)) * (1.0f / 256.0f);
}

// Interpolates the grid for every row of cells, in units of 1/1024: between its columns the next kernel does so.
kernel void Knl_lenshade(global const float* table, Shape table_shape, global float* map, Shape map_shape,
                         float rows_to_grid) {
    const int column = get_global_id(0);
    const int y = get_global_id(1);
    if (column >= map_shape.cols || y >= map_shape.rows) return;
    const float row = (y + 0.5f) * rows_to_grid;
    const int top = row;
    global const float* above = table + top * table_shape.pitch;
    const float4 gain = mix(vload4(column, above), vload4(column, above + table_shape.pitch), part_of_next(row, top).x);
    vstore4(gain * 1024.0f, column, map + y * map_shape.pitch);
}

// The gains of four cells, whose row was interpolated before.
float16 lens_gains(global const float* row, int4 cells, float cells_to_grid) {
    const float4 column = (convert_float4(cells) + 0.5f) * cells_to_grid;
    const int4 left = convert_int4(column);
    const float4 part = part_of_next(column, left);
    float4 before = vload4(left.s0, row), behind = vload4(left.s0 + 1, row);
    float16 from = {before, before, before, before}, to = {behind, behind, behind, behind};
    if (left.s0 != left.s3) { // rarely
        from = (float16)(before, vload4(left.s1, row), vload4(left.s2, row), vload4(left.s3, row));
        to = (float16)(behind, vload4(left.s1 + 1, row), vload4(left.s2 + 1, row), vload4(left.s3 + 1, row));
    }
    const float16 gains = mix(from, to, part.s0000111122223333);
    return convert_float16(convert_int16(fmin(gains, 32767.0f)));
}

// Brings samples to the scale of all later stages: black is 0, white FULL_RANGE, gains applied. Noise below black stays
// negative, or the mean of many frames would be too bright in the shadows. They are written back in place.

float4 normalise_cell(global short* cell, int pitch, float4 gain, float4 dark) {
    const float4 sample = (float4)(cell[0], cell[1], cell[pitch], cell[pitch + 1]);
    const float4 level = clamp((sample - dark) * gain, (float)-FULL_RANGE, (float)FULL_RANGE);
    cell[0] = nearest(level.x);
    cell[1] = nearest(level.y);
    cell[pitch] = nearest(level.z);
    cell[pitch + 1] = nearest(level.w);
    return level;
}

// One row of four cells.
float8 normalised(short8 row, float8 gain, float2 dark) {
    return clamp((convert_float8(row) - (float8)(dark, dark, dark, dark)) * gain, (float)-FULL_RANGE,
                 (float)FULL_RANGE);
}

float4 by_position(const float* values) { return (float4)(values[0], values[1], values[2], values[3]); }

// Four cells, or fewer at the end of a row. Four gains a cell.
void luminance(global short* cells, int pitch, int count, float16 gain, global short* out, float scale, float4 dark) {
    if (count >= 4) {
        const short8 above = vload8(0, cells), below = vload8(0, cells + pitch);
        const float8 upper = normalised(above, (float8)(gain.s0145, gain.s89cd), dark.lo);
        const float8 lower = normalised(below, (float8)(gain.s2367, gain.sabef), dark.hi);
        vstore8(nearest8(upper), 0, cells);
        vstore8(nearest8(lower), 0, cells + pitch);
        const float4 mean = (upper.even + upper.odd + lower.even + lower.odd) * 0.25f;
        vstore4(convert_short4(clamp(mean * scale, 0.0f, 2047.0f) + 0.5f), 0, out);
        return;
    }
    const float4 gains[3] = {gain.s0123, gain.s4567, gain.s89ab};
    for (int i = 0; i < count; ++i) {
        const float4 level = normalise_cell(cells + 2 * i, pitch, gains[i], dark);
        const float mean = (level.x + level.y + level.z + level.w) * 0.25f;
        out[i] = clamp(mean * scale, 0.0f, 2047.0f) + 0.5f;
    }
}

// Four cells of four rows a work item.
kernel void Knl_Luminary(global short* restrict frame, Shape frame_shape, global const float* restrict map,
                         Shape map_shape, global short* restrict lum, Shape shape, Levels levels) {
    const int x = get_global_id(0) * 4;
    const float4 dark = by_position(levels.black), balance = by_position(levels.gain) * (1.0f / 1024.0f);
    const int4 cells = min(x + (int4)(0, 1, 2, 3), shape.cols - 1);
    const int first = get_global_id(1) * 4;
    for (int y = first; y < min(first + 4, shape.rows); ++y) {
        const float16 gain = lens_gains(map + y * map_shape.pitch, cells, levels.cells_to_grid) *
                             (float16)(balance, balance, balance, balance);
        luminance(frame + 2 * (y * frame_shape.pitch + x), frame_shape.pitch, shape.cols - x, gain,
                  lum + y * shape.pitch + x, levels.to_luminance, dark);
    }
}

// Without a lens-shading map.
kernel void Knl_Luminary0(global short* restrict frame, Shape frame_shape, global short* restrict lum, Shape shape,
                          Levels levels) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    const float4 dark = by_position(levels.black), gain = by_position(levels.gain);
    luminance(frame + 2 * (y * frame_shape.pitch + x), frame_shape.pitch, shape.cols - x,
              (float16)(gain, gain, gain, gain), lum + y * shape.pitch + x, levels.to_luminance, dark);
}

// An 8-bit picture of the luminance, as bright as a screen shows it.
kernel void Knl_CalGrayImg(global const short* lum, global uchar* gray, Shape shape, GrayCurve curve) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    const float light = lum[y * shape.pitch + x] * curve.from_luminance;
    const float level =
        light < curve.toe ? curve.slope * light : curve.gain * power(light, curve.exponent) + curve.offset;
    gray[y * shape.pitch + x] = fmin(level * 255.0f, 255.0f) + 0.5f;
}
