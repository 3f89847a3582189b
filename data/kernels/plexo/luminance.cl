// From the RAW frame to the small pictures that the alignment and the motion test look at.
#include "number.clh"
#include "vectors.clh"

// The lens-shading gains of every 2 x 2 cell, interpolated from a grid that spans the frame from edge to edge. A grid
// point holds one gain for each position of the cell; the map holds them in units of 1/1024. Weights and gains are cut
// to steps as in the correction of frames that are not merged here, so that both are equally bright. A work item takes
// eight cells of a row, which mostly lie between the same points.
kernel void Knl_lenshade(global const float* table, int tablecols, global short* lscbuf, int lscbuf_step, int cols,
                         int rows, float xmul, float ymul, int border_x, int border_y) {
    const int first = get_global_id(0) * 8;
    const int y = get_global_id(1);
    if (y >= rows) return;

    const float row = fmax((y - border_y + 0.5f) * ymul, 0.0f);
    const int top = row;
    const float part_y = 1.0f - (int)((top + 1 - row) * 256.0f) * (1.0f / 256.0f);
    global const float* above = table + top * tablecols;
    global const float* below = above + tablecols;
    int between = -1;
    float4 before, behind;
    for (int x = first; x < min(first + 8, cols); ++x) {
        const float column = fmax((x - border_x + 0.5f) * xmul, 0.0f);
        const int left = column;
        if (left != between) {
            before = mix(vload4(left, above), vload4(left, below), part_y) * 1024.0f;
            behind = mix(vload4(left + 1, above), vload4(left + 1, below), part_y) * 1024.0f;
            between = left;
        }
        const float part_x = 1.0f - (int)((left + 1 - column) * 256.0f) * (1.0f / 256.0f);
        vstore4(convert_short4(fmin(mix(before, behind, part_x), 32767.0f)), x, lscbuf + y * lscbuf_step);
    }
}

// Brings samples to the scale of all later stages: black is 0, white 16383, gains applied. Noise below black stays
// negative, or the mean of many frames would be too bright in the shadows. They are written back in place.

float4 normalise_cell(global short* cell, int src_step, float4 gain, float dark) {
    const float4 sample = (float4)(cell[0], cell[1], cell[src_step], cell[src_step + 1]);
    const float4 level = clamp((sample - dark) * gain, -16383.0f, 16383.0f);
    cell[0] = nearest(level.x);
    cell[1] = nearest(level.y);
    cell[src_step] = nearest(level.z);
    cell[src_step + 1] = nearest(level.w);
    return level;
}

// One row of four cells.
float8 normalise_row(global short* row, float8 gain, float dark) {
    const float8 level = clamp((convert_float8(vload8(0, row)) - dark) * gain, -16383.0f, 16383.0f);
    vstore8(convert_short8(convert_int8(level + 32768.5f) - 32768), 0, row); // as nearest()
    return level;
}

// 0 to 2047.
short to_luminance(float level, float dmul) { return clamp(level * dmul, 0.0f, 2047.0f) + 0.5f; }

// Four cells, or fewer at the end of a row. Four gains a cell.
void luminance(global short* cells, int src_step, int count, float16 gain, global short* out, float dmul, float dark) {
    if (count >= 4) {
        const float8 upper = normalise_row(cells, (float8)(gain.s0145, gain.s89cd), dark);
        const float8 lower = normalise_row(cells + src_step, (float8)(gain.s2367, gain.sabef), dark);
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

// Four cells a work item; rows of the map end with room for four.
kernel void Knl_Luminary(global short* restrict src, int src_step, global const short* restrict lscbuf, int lsc_step,
                         global short* restrict pDst, int dst_step, float dwb0, float dwb1, float dwb2, float dwb3,
                         float dmul, float dark, int cols) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    const float4 balance = (float4)(dwb0, dwb1, dwb2, dwb3) * (1.0f / 1024.0f);
    const float16 gain =
        convert_float16(vload16(0, lscbuf + y * lsc_step + 4 * x)) * (float16)(balance, balance, balance, balance);
    luminance(src + 2 * (y * src_step + x), src_step, cols - x, gain, pDst + y * dst_step + x, dmul, dark);
}

// Without a lens-shading map.
kernel void Knl_Luminary0(global short* restrict src, int src_step, global short* restrict pDst, int dst_step, int cols,
                          int rows, float dwb0, float dwb1, float dwb2, float dwb3, float dmul, float dark) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    const float4 gain = {dwb0, dwb1, dwb2, dwb3};
    luminance(src + 2 * (y * src_step + x), src_step, cols - x, (float16)(gain, gain, gain, gain),
              pDst + y * dst_step + x, dmul, dark);
}

// Counts the brighter sample of each column alone, which shows coloured light better. One work item a cell.
kernel void Knl_Luminary1(global short* restrict src, int src_step, global const short* restrict lscbuf, int lsc_step,
                          global short* restrict pDst, int dst_step, float dwb0, float dwb1, float dwb2, float dwb3,
                          float dmul, float dark) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    const float4 gain = (float4)(dwb0, dwb1, dwb2, dwb3) * (1.0f / 1024.0f);
    const float4 level =
        normalise_cell(src + 2 * (y * src_step + x), src_step,
                       gain * convert_float4(vload4(x, lscbuf + y * lsc_step)), dark);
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
