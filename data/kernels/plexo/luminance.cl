// From the RAW frame to the small pictures that the alignment and the motion test look at.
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
kernel void Knl_lenshade(global const float* table, int tablecols, global float* lscbuf, int lscbuf_step, int cols,
                         int rows, float ymul) {
    const int column = get_global_id(0);
    const int y = get_global_id(1);
    if (column >= cols || y >= rows) return;
    const float row = (y + 0.5f) * ymul;
    const int top = row;
    global const float* above = table + top * tablecols;
    const float4 gain = mix(vload4(column, above), vload4(column, above + tablecols), part_of_next(row, top).x);
    vstore4(gain * 1024.0f, column, lscbuf + y * lscbuf_step);
}

// The gains of four cells, whose row was interpolated before.
float16 lens_gains(global const float* row, int4 cells, float xmul) {
    const float4 column = (convert_float4(cells) + 0.5f) * xmul;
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

// Brings samples to the scale of all later stages: black is 0, white 16383, gains applied. Noise below black stays
// negative, or the mean of many frames would be too bright in the shadows. They are written back in place.

float4 normalise_cell(global short* cell, int src_step, float4 gain, float4 dark) {
    const float4 sample = (float4)(cell[0], cell[1], cell[src_step], cell[src_step + 1]);
    const float4 level = clamp((sample - dark) * gain, -16383.0f, 16383.0f);
    cell[0] = nearest(level.x);
    cell[1] = nearest(level.y);
    cell[src_step] = nearest(level.z);
    cell[src_step + 1] = nearest(level.w);
    return level;
}

// One row of four cells.
float8 normalised(short8 row, float8 gain, float2 dark) {
    return clamp((convert_float8(row) - (float8)(dark, dark, dark, dark)) * gain, -16383.0f, 16383.0f);
}
short8 nearest8(float8 level) { return convert_short8(convert_int8(level + 32768.5f) - 32768); } // as nearest()

// 0 to 2047.
short to_luminance(float level, float dmul) { return clamp(level * dmul, 0.0f, 2047.0f) + 0.5f; }

// Four cells, or fewer at the end of a row. Four gains a cell.
void luminance(global short* cells, int src_step, int count, float16 gain, global short* out, float dmul, float4 dark) {
    if (count >= 4) {
        const short8 above = vload8(0, cells), below = vload8(0, cells + src_step);
        const float8 upper = normalised(above, (float8)(gain.s0145, gain.s89cd), dark.lo);
        const float8 lower = normalised(below, (float8)(gain.s2367, gain.sabef), dark.hi);
        vstore8(nearest8(upper), 0, cells);
        vstore8(nearest8(lower), 0, cells + src_step);
        const float4 mean = (upper.even + upper.odd + lower.even + lower.odd) * 0.25f;
        vstore4(convert_short4(clamp(mean * dmul, 0.0f, 2047.0f) + 0.5f), 0, out);
        return;
    }
    const float4 gains[3] = {gain.s0123, gain.s4567, gain.s89ab};
    for (int i = 0; i < count; ++i) {
        const float4 level = normalise_cell(cells + 2 * i, src_step, gains[i], dark);
        out[i] = to_luminance((level.x + level.y + level.z + level.w) * 0.25f, dmul);
    }
}

// Four cells of four rows a work item.
kernel void Knl_Luminary(global short* restrict src, int src_step, global const float* restrict lscbuf, int lsc_step,
                         global short* restrict pDst, int dst_step, float dwb0, float dwb1, float dwb2, float dwb3,
                         float dmul, float4 dark, int cols, int rows, float xmul) {
    const int x = get_global_id(0) * 4;
    const float4 balance = (float4)(dwb0, dwb1, dwb2, dwb3) * (1.0f / 1024.0f);
    const int4 cells = min(x + (int4)(0, 1, 2, 3), cols - 1);
    const int first = get_global_id(1) * 4;
    for (int y = first; y < min(first + 4, rows); ++y) {
        const float16 gain =
            lens_gains(lscbuf + y * lsc_step, cells, xmul) * (float16)(balance, balance, balance, balance);
        luminance(src + 2 * (y * src_step + x), src_step, cols - x, gain, pDst + y * dst_step + x, dmul, dark);
    }
}

// Without a lens-shading map.
kernel void Knl_Luminary0(global short* restrict src, int src_step, global short* restrict pDst, int dst_step, int cols,
                          int rows, float dwb0, float dwb1, float dwb2, float dwb3, float dmul, float4 dark) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    const float4 gain = {dwb0, dwb1, dwb2, dwb3};
    luminance(src + 2 * (y * src_step + x), src_step, cols - x, (float16)(gain, gain, gain, gain),
              pDst + y * dst_step + x, dmul, dark);
}

// Counts the brighter sample of each column alone, which shows coloured light better. One work item a cell.
kernel void Knl_Luminary1(global short* restrict src, int src_step, global const float* restrict lscbuf, int lsc_step,
                          global short* restrict pDst, int dst_step, float dwb0, float dwb1, float dwb2, float dwb3,
                          float dmul, float4 dark, float xmul) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    const float4 gain = (float4)(dwb0, dwb1, dwb2, dwb3) * (1.0f / 1024.0f);
    const float4 level = normalise_cell(src + 2 * (y * src_step + x), src_step,
                                        gain * lens_gains(lscbuf + y * lsc_step, x, xmul).s0123, dark);
    pDst[y * dst_step + x] = to_luminance((fmax(level.x, level.z) + fmax(level.y, level.w)) * 0.5f, dmul);
}

// An 8-bit picture of the luminance through the BT.709 curve.
kernel void Knl_CalGrayImg(global const ushort* pSrc, int src_width, int src_height, int src_pitch, global uchar* pDst,
                           int dst_width, int dst_height, int dst_pitch, float ddiv, float a0, float b0, float c0,
                           float d0, float g0) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= dst_width || y >= dst_height) return;
    const float light = pSrc[y * src_pitch + x] * ddiv;
    const float curve = light < d0 ? c0 * light : a0 * power(light, g0) + b0;
    pDst[y * dst_pitch + x] = fmin(curve * 255.0f, 255.0f) + 0.5f;
}
