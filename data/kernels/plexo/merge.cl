// The merge: each frame is moved onto the reference, compared with it, and added where both show the same thing.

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

// Completes the 7 x 7 mean from row sums.
float4 window_mean(global const int* sums, int pitch, int x, int y, int rows) {
    int4 sum = 0;
    for (int k = y - 3; k <= y + 3; ++k) sum += vload4(0, sums + clamp(k, 0, rows - 1) * pitch + x);
    return convert_float4(sum) * (1.0f / 49.0f);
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
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x >= cols || y >= rows) return;
    vstore4(rawA * window_mean(src, src_step, x, y, rows) + rawB, 0, pDst + y * dst_step + x);
}

// The squared difference between the reference luminance and the frame's at the place where the flow found it.
kernel void Knl_warp_diff(global const short* pimgSrcY, int lPitchSrcY, int lWidthSrc, int lHeightSrc,
                          global const float* flow, int lPitchFlow, int hlimit, int wlimit, int shift, float scale,
                          global const short* pimgSrcY0, global int* pimgOut, int lPitchOut, int lWidthDst,
                          int lHeightDst) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= lWidthDst || y >= lHeightDst) return;

    const float2 move = vload2(min(x >> shift, wlimit), flow + min(y >> shift, hlimit) * lPitchFlow) * scale;
    const float from_x = x + move.x;
    const float from_y = y + move.y;
    const int left = clamp((int)floor(from_x), 0, lWidthSrc - 2);
    const int top = clamp((int)floor(from_y), 0, lHeightSrc - 2);
    const float part_x = from_x - left;
    const float part_y = from_y - top;
    int difference = 2047 * 2047; // what lies outside the frame matches nothing
    if (part_x >= -1.0f && part_x <= 2.0f && part_y >= -1.0f && part_y <= 2.0f) {
        global const short* at = pimgSrcY + top * lPitchSrcY + left;
        const float2 upper = convert_float2(vload2(0, at));
        const float2 lower = convert_float2(vload2(0, at + lPitchSrcY));
        const float2 column = mix(upper, lower, clamp(part_y, 0.0f, 1.0f));
        const float apart = mix(column.x, column.y, clamp(part_x, 0.0f, 1.0f)) - pimgSrcY0[y * lPitchOut + x];
        difference = (int)(apart * apart + 0.5f);
    }
    pimgOut[y * lPitchOut + x] = difference;
}

kernel void Knl_Box_7x7_step1(global const int* pSrc, int src_step, global int* pDst, int dst_step, int cols,
                              int rows) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x < cols && y < rows) vstore4(row_sum_int(pSrc + y * src_step, x, cols), 0, pDst + y * dst_step + x);
}

// How much of the frame counts, 0 to 1024: all of it where the difference is noise, nothing where it is much more.
kernel void Knl_Box_7x7_step2(global const int* src, global const float* ref, int src_step, global short* pDst,
                              int dst_step, int cols, int rows) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x >= cols || y >= rows) return;
    const float4 noise = vload4(0, ref + y * src_step + x);
    const float4 difference = window_mean(src, src_step, x, y, rows);
    const float4 weight = noise / (noise + difference);
    vstore4(convert_short4_sat_rte(weight * 1024.0f), 0, pDst + y * dst_step + x);
}

// Starts the sum with the reference: 1024 of it at every pixel.
kernel void Knl_Fusion_1(global const short* pimgSrcYUV, int lPitchSrcYUV, global int* pimgOut, int lPitchOut,
                         int lWidthDst, int lHeightDst) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= lWidthDst || y >= lHeightDst) return;
    const int3 yuv = convert_int3(vload3(x, pimgSrcYUV + y * lPitchSrcYUV));
    vstore3(yuv * 1024, x, pimgOut + y * lPitchOut);
}

// Adds one frame, 1024 in all at every pixel: `weight` of the frame where the flow found the pixel, the rest of the
// reference. Flow and weight hold for a whole 2 x 2 cell, so a work item takes its two pixels of one row together.
kernel void Knl_Fusion_25(global const short* pimgSrcY, int lPitchSrcY, global const short* pimgSrcUV, int lPitchSrcUV,
                          int lWidthSrc, int lHeightSrc, global const float* flow, int lPitchFlow, int hlimit,
                          int wlimit, int shift, float scale, global const short* pimgSrcYUV0, int lPitchSrcYUV0,
                          global const short* weight, int lPitchweight, global int* pimgOut, int lPitchOut,
                          int lWidthDst, int lHeightDst) {
    const int cell = get_global_id(0);
    const int x = cell * 2;
    const int y = get_global_id(1);
    if (x >= lWidthDst || y >= lHeightDst) return;

    const int flow_y = min(y >> shift, hlimit);
    const float2 move = vload2(min(x >> shift, wlimit), flow + flow_y * lPitchFlow) * scale;
    const float from_x = x + move.x;
    const float from_y = y + move.y;
    const int left = clamp((int)floor(from_x), 0, lWidthSrc - 3);
    const int top = clamp((int)floor(from_y), 0, lHeightSrc - 2);
    const float part_x = clamp(from_x - left, 0.0f, 1.0f);
    const float part_y = clamp(from_y - top, 0.0f, 1.0f);

    // Three neighbours in a row give both pixels.
    global const short* luma = pimgSrcY + top * lPitchSrcY + left;
    global const short* chroma = pimgSrcUV + top * lPitchSrcUV + 2 * left;
    const float3 y3 = mix(convert_float3(vload3(0, luma)), convert_float3(vload3(0, luma + lPitchSrcY)), part_y);
    const float4 uv4 = mix(convert_float4(vload4(0, chroma)), convert_float4(vload4(0, chroma + lPitchSrcUV)), part_y);
    const float2 uv2 =
        mix(convert_float2(vload2(2, chroma)), convert_float2(vload2(2, chroma + lPitchSrcUV)), part_y);
    const float2 luma2 = mix(y3.xy, y3.yz, part_x);
    const float4 chroma2 = mix(uv4, (float4)(uv4.zw, uv2), part_x);

    const float share = weight[flow_y * lPitchweight + cell];
    global const short* reference = pimgSrcYUV0 + y * lPitchSrcYUV0 + 3 * x;
    const float3 r0 = convert_float3(vload3(0, reference));
    const float3 r1 = convert_float3(vload3(1, reference));
    const float3 s0 = (float3)(luma2.x, chroma2.xy);
    const float3 s1 = (float3)(luma2.y, chroma2.zw);
    global int* sum = pimgOut + y * lPitchOut + 3 * x;
    vstore3(vload3(0, sum) + convert_int3_rte(r0 * 1024.0f + share * (s0 - r0)), 0, sum);
    vstore3(vload3(1, sum) + convert_int3_rte(r1 * 1024.0f + share * (s1 - r1)), 1, sum);
}
