// Between the demosaiced colours and the Y, U and V that the merge adds up: BT.601 weights with 14 fractional bits and
// signed chroma.

#include "vectors.clh"

// Two pixels of blue, green and red.
void to_yuv(short2 blue, short2 green, short2 red, short2* y, short2* u, short2* v) {
    const int2 b = convert_int2(blue), g = convert_int2(green), r = convert_int2(red);
    *y = convert_short2_sat((4898 * r + 9617 * g + 1867 * b + 8192) >> 14);
    *u = convert_short2_sat((-2763 * r - 5428 * g + 8192 * b + 8192) >> 14);
    *v = convert_short2_sat((8192 * r - 6859 * g - 1332 * b + 8192) >> 14);
}

// A later frame: Y takes the place of green, U and V get an image of their own. Two pixels a work item.
kernel void Knl_BGR2YUV(global const short* pSrcB, global const short* pSrcG, global const short* pSrcR, int src_pitch,
                        global short* pDstY, global short* pDstUV, global short* pDstYUV, int dst_pitch0,
                        int dst_pitch1, int dst_pitch2, int ref_flag) {
    const int pair = get_global_id(0);
    const int row = get_global_id(1);
    const int from = row * src_pitch;
    short2 y, u, v;
    to_yuv(vload2(pair, pSrcB + from), vload2(pair, pSrcG + from), vload2(pair, pSrcR + from), &y, &u, &v);
    vstore2(y, pair, pDstY + row * dst_pitch0);
    vstore4((short4)(u.x, v.x, u.y, v.y), pair, pDstUV + row * dst_pitch1);
}

// The reference: Y, U and V together.
kernel void Knl_BGR2YUV2(global const short* pSrcB, global const short* pSrcG, global const short* pSrcR,
                         int src_pitch, global short* pDstY, global short* pDstUV, global short* pDstYUV,
                         int dst_pitch0, int dst_pitch1, int dst_pitch2, int ref_flag) {
    const int pair = get_global_id(0);
    const int row = get_global_id(1);
    const int from = row * src_pitch;
    short2 y, u, v;
    to_yuv(vload2(pair, pSrcB + from), vload2(pair, pSrcG + from), vload2(pair, pSrcR + from), &y, &u, &v);
    global short* out = pDstYUV + row * dst_pitch2 + 6 * pair;
    vstore4((short4)(y.x, u.x, v.x, y.y), 0, out);
    vstore2((short2)(u.y, v.y), 2, out);
}

// Divides the sum by `norm` and turns Y, U and V back into B, G and R, 0 to `rawsat`. One pixel a work item.
kernel void Knl_Normalize(global const int* pimgOut, int lPitchOut, global ushort* output, int lPitchOutput, int rawsat,
                          int norm) {
    const int x = get_global_id(0);
    const int row = get_global_id(1);
    global const int* sum = pimgOut + row * lPitchOut + 3 * x;
    const float scale = 1.0f / norm;
    const float y = sum[0] * scale, u = sum[1] * scale, v = sum[2] * scale;
    const float blue = 1.00001393f * y + 1.77205419f * u - 0.00022980f * v;
    const float green = 1.00018667f * y - 0.34405128f * u - 0.71405371f * v;
    const float red = 1.00003649f * y + 0.00006451f * u + 1.40209955f * v;
    global ushort* out = output + row * lPitchOutput + 3 * x;
    out[0] = clamp(blue, 0.0f, (float)rawsat) + 0.5f;
    out[1] = clamp(green, 0.0f, (float)rawsat) + 0.5f;
    out[2] = clamp(red, 0.0f, (float)rawsat) + 0.5f;
}
