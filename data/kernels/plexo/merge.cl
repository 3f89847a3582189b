// The merge: each frame is moved onto the reference, compared with it, and added where both show the same thing.

#include "accumulator.clh"
#include "vectors.clh"

// The sum of seven pixels of a row around each of four columns from `x` on, the outermost pixels repeated.
#define ROW_SUM(name, type)                                                                                            \
    int4 name(global const type* row, int x, int width) {                                                              \
        int4 sum = 0;                                                                                                  \
        if (x >= 3 && x + 7 <= width) {                                                                                \
            for (int k = -3; k <= 3; ++k) sum += convert_int4(vload4(0, row + x + k));                                 \
            return sum;                                                                                                \
        }                                                                                                              \
        for (int k = x - 3; k <= x + 3; ++k)                                                                           \
            sum += (int4)(row[clamp(k, 0, width - 1)], row[clamp(k + 1, 0, width - 1)],                                \
                          row[clamp(k + 2, 0, width - 1)], row[clamp(k + 3, 0, width - 1)]);                           \
        return sum;                                                                                                    \
    }
ROW_SUM(row_sum_short, short)
ROW_SUM(row_sum_int, int)

// Completes the 7 x 7 mean from row sums, for eight columns.
float8 window_mean(global const int* sums, int pitch, int x, int y, int rows) {
    int8 sum = 0;
    for (int k = y - 3; k <= y + 3; ++k) sum += vload8(0, sums + clamp(k, 0, rows - 1) * pitch + x);
    return convert_float8(sum) * (1.0f / 49.0f);
}

kernel void Knl_Box0_7x7_step1(global const short* pSrc, int src_step, global int* pDst, int dst_step, int cols,
                               int rows) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x < cols && y < rows) vstore4(row_sum_short(pSrc + y * src_step, x, cols), 0, pDst + y * dst_step + x);
}

// The variance that noise alone gives to the reference luminance, from its local mean.
kernel void Knl_Box0_7x7_step2(global const int* src, int src_step, global float* pDst, int dst_step, int cols,
                               int rows, float rawA, float rawB) {
    const int x = get_global_id(0) * 8;
    const int y = get_global_id(1);
    if (x >= cols || y >= rows) return;
    vstore8(rawA * window_mean(src, src_step, x, y, rows) + rawB, 0, pDst + y * dst_step + x);
}

// The squared difference between the reference luminance and the frame's at the place where the flow found it.
kernel void Knl_warp_diff(global const short* restrict pimgSrcY, int lPitchSrcY, int lWidthSrc, int lHeightSrc,
                          global const float* restrict flow, int lPitchFlow, int hlimit, int wlimit, int shift,
                          float scale, global const short* restrict pimgSrcY0, global int* restrict pimgOut,
                          int lPitchOut, int lWidthDst, int lHeightDst) {
    const size_t column = get_global_id(0); // as size_t, compilers see that neighbours lie beside each other
    const int x = column;
    const int y = get_global_id(1);
    const size_t to = y * lPitchOut + column;

    global const float* move = flow + y * lPitchFlow + 2 * column;
    const float from_x = x + move[0] * scale;
    const float from_y = y + move[1] * scale;
    const int left = clamp((int)from_x, 0, lWidthSrc - 2);
    const int top = clamp((int)from_y, 0, lHeightSrc - 2);
    const float part_x = from_x - left;
    const float part_y = from_y - top;
    global const short* at = pimgSrcY + top * lPitchSrcY + left;
    const float upper = at[0] + (at[1] - at[0]) * part_x;
    const float lower = at[lPitchSrcY] + (at[lPitchSrcY + 1] - at[lPitchSrcY]) * part_x;
    const float apart = upper + (lower - upper) * part_y - pimgSrcY0[to];
    // What lies outside the frame matches nothing.
    const bool inside = part_x >= 0.0f && part_x <= 1.0f && part_y >= 0.0f && part_y <= 1.0f;
    pimgOut[to] = inside ? (int)(apart * apart + 0.5f) : 2047 * 2047;
}

// The weight of the colours' squares beside those of the luminance.
#define COLOUR_SHARE 0.0008f
#define SPREAD 2 // cells from the middle of five to the others

// Adds the difference in colour, which alone tells blue trousers from a floor that is as bright. Colour is noisy but
// changes slowly, so it is summed over five cells before it is squared, and once for 2 x 2 cells.
kernel void Knl_warp_diff_colour(global const short* restrict yuv, global const short* restrict yuv_ref, int yuv_pitch,
                                 global const float* restrict flow, int flow_pitch, global int* restrict difference,
                                 int pitch, int cols, int rows) {
    const size_t column = get_global_id(0) * 2;
    const int x = column;
    const int y = get_global_id(1) * 2;

    global const float* move = flow + y * flow_pitch + 2 * column;
    const int left = clamp((int)(x + move[0] + 0.5f), 0, cols - 1);
    const int top = clamp((int)(y + move[1] + 0.5f), 0, rows - 1);
    const bool room =
        min(min(x, y), min(left, top)) >= SPREAD && max(x, left) < cols - SPREAD && max(y, top) < rows - SPREAD;
    const int step = room ? SPREAD : 0;
    global const short* found = yuv + 2 * top * yuv_pitch + 6 * left + 1;
    global const short* own = yuv_ref + 2 * y * yuv_pitch + 6 * column + 1;
    const int further = 2 * step * yuv_pitch;
    int2 apart = convert_int2(vload2(0, found)) - convert_int2(vload2(0, own));
#pragma unroll
    for (int corner = 0; corner < 4; ++corner) {
        const int right = (corner & 1) * 2 - 1, down = (corner & 2) - 1;
        const int from = down * further + right * 6 * step;
        apart += convert_int2(vload2(0, found + from)) - convert_int2(vload2(0, own + from));
    }
    const float2 colour = convert_float2(apart);
    const float squares = COLOUR_SHARE * dot(colour, colour);
    global int* above = difference + y * pitch + column;
    global int* below = y + 1 < rows ? above + pitch : above;
    const int upper0 = above[0], upper1 = above[1], lower0 = below[0], lower1 = below[1];
    above[0] = min(upper0 + squares, 2047.0f * 2047.0f);
    above[1] = min(upper1 + squares, 2047.0f * 2047.0f);
    below[0] = min(lower0 + squares, 2047.0f * 2047.0f);
    below[1] = min(lower1 + squares, 2047.0f * 2047.0f);
}

kernel void Knl_Box_7x7_step1(global const int* pSrc, int src_step, global int* pDst, int dst_step, int cols,
                              int rows) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x < cols && y < rows) vstore4(row_sum_int(pSrc + y * src_step, x, cols), 0, pDst + y * dst_step + x);
}

// Between the middles of the four nearest patches, which lie `stride` pixels apart from `first` on.
float between_patches(global const float* values, int ws, int hs, int stride, int first, int x, int y) {
    const float column = clamp((float)(x - first) / stride, 0.0f, ws - 1.0f);
    const float row = clamp((float)(y - first) / stride, 0.0f, hs - 1.0f);
    const int left = column, top = row;
    const int right = min(left + 1, ws - 1), bottom = min(top + 1, hs - 1);
    return mix(mix(values[top * ws + left], values[top * ws + right], column - left),
               mix(values[bottom * ws + left], values[bottom * ws + right], column - left), row - top);
}

// How much of the frame counts, 0 to 1024: all of it where the difference is noise, nothing where it is far more. The
// steep curve keeps faint ghosts out without a loss where nothing moves.
kernel void Knl_Box_7x7_step2(global const int* src, global const float* ref, int src_step, global short* pDst,
                              int dst_step, int cols, int rows, global const float* trust, int ws, int hs, int stride,
                              int first) {
    const int x = get_global_id(0) * 8;
    const int y = get_global_id(1);
    if (x >= cols || y >= rows) return;
    const float8 noise = vload8(0, ref + y * src_step + x);
    const float8 excess = window_mean(src, src_step, x, y, rows) / (2.5f * noise); // 1: counts half
    const float8 square = excess * excess;
    float4 left = 1024.0f, right = 1024.0f; // at most
    if (ws > 0) {
        left *= between_patches(trust, ws, hs, stride, first, x + 2, y);
        right *= between_patches(trust, ws, hs, stride, first, x + 6, y);
    }
    vstore8(convert_short8((float8)(left, right) / (1.0f + square * square) + 0.5f), 0, pDst + y * dst_step + x);
}

// Starts the mean with the reference.
kernel void Knl_Fusion_1(global const short* pimgSrcYUV, int lPitchSrcYUV, global int* pimgOut, int lPitchOut,
                         int lWidthDst, int lHeightDst) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= lWidthDst || y >= lHeightDst) return;
    const int3 yuv = convert_int3(vload3(x, pimgSrcYUV + y * lPitchSrcYUV));
    vstore3(convert_ushort3(yuv * STEPS + ZERO), x, (global ushort*)pimgOut + y * lPitchOut);
}

// Y, U and V of the two pixels of one row, `part_x` to the right of where the pointer stands.
float8 place_row(global const short* yuv, float part_x) {
    const float8 here = convert_float8(vload8(0, yuv));
    const float8 next = convert_float8(vload8(0, yuv + 3));
    return here + (next - here) * part_x;
}

// Two cells beside each other, six values of each. The last four are of no use, as everywhere here.
float16 both(float8 left, float8 right) {
    return (float16)(left.s0, left.s1, left.s2, left.s3, left.s4, left.s5, right.s0, right.s1, right.s2, right.s3,
                     right.s4, right.s5, right.s4, right.s5, right.s6, right.s7);
}

void add_row(global const short* reference, global ushort* mean, float16 frame, float16 share, int count) {
    const float part = 1.0f / count;
    const float16 own = convert_float16((short16)(vload8(0, reference), vload4(2, reference), vload4(2, reference)));
    float16 before = own * STEPS + ZERO;
    if (count > 2) before = convert_float16((ushort16)(vload8(0, mean), vload4(2, mean), vload4(2, mean)));
    const float16 level = before * (1.0f - part) + own * (STEPS * part) + (frame - own) * (STEPS * part * share);
    const ushort16 after = convert_ushort16(level + (ZERO * part + 0.5f));
    vstore8(after.lo, 0, mean);
    vstore4(after.s89ab, 2, mean);
}

// Brings one frame into the mean, which is one of `count` frames then: `weight` / 1024 of the frame where the flow
// found the pixel, the rest of the reference. The mean begins with the second frame. Flow and weight hold for a whole 2
// x 2 cell. A work item takes two cells of a row, whose end has room for both.
kernel void Knl_Fusion_25(global const short* pimgSrcYUV, int lPitchSrcYUV, int lWidth, int lHeight,
                          global const float* flow, int lPitchFlow, global const short* pimgSrcYUV0, int lPitchSrcYUV0,
                          global const short* weight, int lPitchweight, global int* pimgOut, int lPitchOut, int count) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    const float4 from = (float4)(4 * x, 2 * y, 4 * x + 2, 2 * y) + 2.0f * vload4(x, flow + y * lPitchFlow);
    // A cell and its neighbours to the right and below, all inside the frame; else the reference stands alone.
    const int4 corner = clamp(convert_int4(from), 0, (int4)(lWidth - 4, lHeight - 3, lWidth - 4, lHeight - 3));
    const float4 between = from - convert_float4(corner);
    const float4 outside = fabs(between - 0.5f);
    const float2 found = convert_float2(vload2(x, weight + y * lPitchweight)) * (1.0f / 1024.0f);
    const float share0 = max(outside.s0, outside.s1) <= 0.5f ? found.s0 : 0.0f;
    const float share1 = max(outside.s2, outside.s3) <= 0.5f ? found.s1 : 0.0f;
    const float16 share = both(share0, share1);

    global const short* cell0 = pimgSrcYUV + corner.s1 * lPitchSrcYUV + 3 * corner.s0;
    global const short* cell1 = pimgSrcYUV + corner.s3 * lPitchSrcYUV + 3 * corner.s2;
    const float16 row0 = both(place_row(cell0, between.s0), place_row(cell1, between.s2));
    const float16 row1 = both(place_row(cell0 + lPitchSrcYUV, between.s0), place_row(cell1 + lPitchSrcYUV, between.s2));
    const float16 row2 =
        both(place_row(cell0 + 2 * lPitchSrcYUV, between.s0), place_row(cell1 + 2 * lPitchSrcYUV, between.s2));
    const float16 part_y = both(between.s1, between.s3);

    global const short* reference = pimgSrcYUV0 + 2 * y * lPitchSrcYUV0 + 12 * x;
    global ushort* mean = (global ushort*)pimgOut + 2 * y * lPitchOut + 12 * x;
    add_row(reference, mean, row0 + (row1 - row0) * part_y, share, count);
    add_row(reference + lPitchSrcYUV0, mean + lPitchOut, row1 + (row2 - row1) * part_y, share, count);
}
