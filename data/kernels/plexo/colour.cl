// Between the demosaiced colours and the Y, U and V that the merge adds up: BT.601 weights with 14 fractional bits and
// signed chroma.

#include "vectors.clh"

// Eight pixels of blue, green and red.
void to_yuv(short8 blue, short8 green, short8 red, short8* y, short8* u, short8* v) {
    const int8 b = convert_int8(blue), g = convert_int8(green), r = convert_int8(red);
    *y = convert_short8((4898 * r + 9617 * g + 1867 * b + 8192) >> 14);
    *u = convert_short8((-2763 * r - 5428 * g + 8192 * b + 8192) >> 14);
    *v = convert_short8((8192 * r - 6859 * g - 1332 * b + 8192) >> 14);
}

// A later frame: Y takes the place of green, U and V get an image of their own. Eight pixels a work item.
kernel void Knl_BGR2YUV(global const short* pSrcB, global const short* pSrcG, global const short* pSrcR, int src_pitch,
                        global short* pDstY, global short* pDstUV, global short* pDstYUV, int dst_pitch0,
                        int dst_pitch1, int dst_pitch2, int ref_flag) {
    const int x = get_global_id(0);
    const int row = get_global_id(1);
    const int from = row * src_pitch;
    short8 y, u, v;
    to_yuv(vload8(x, pSrcB + from), vload8(x, pSrcG + from), vload8(x, pSrcR + from), &y, &u, &v);
    vstore8(y, x, pDstY + row * dst_pitch0);
    short16 uv;
    uv.even = u;
    uv.odd = v;
    vstore16(uv, x, pDstUV + row * dst_pitch1);
}

// The reference: Y, U and V together.
kernel void Knl_BGR2YUV2(global const short* pSrcB, global const short* pSrcG, global const short* pSrcR,
                         int src_pitch, global short* pDstY, global short* pDstUV, global short* pDstYUV,
                         int dst_pitch0, int dst_pitch1, int dst_pitch2, int ref_flag) {
    const int x = get_global_id(0);
    const int row = get_global_id(1);
    const int from = row * src_pitch;
    short8 y, u, v;
    to_yuv(vload8(x, pSrcB + from), vload8(x, pSrcG + from), vload8(x, pSrcR + from), &y, &u, &v);
    global short* out = pDstYUV + row * dst_pitch2 + 24 * x;
    vstore8((short8)(y.s0, u.s0, v.s0, y.s1, u.s1, v.s1, y.s2, u.s2), 0, out);
    vstore8((short8)(v.s2, y.s3, u.s3, v.s3, y.s4, u.s4, v.s4, y.s5), 1, out);
    vstore8((short8)(u.s5, v.s5, y.s6, u.s6, v.s6, y.s7, u.s7, v.s7), 2, out);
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
