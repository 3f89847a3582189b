// Between the demosaiced colours and the Y, U and V that the merge adds up: BT.601 weights with 14 fractional bits and
// signed chroma.

#include "accumulator.clh"
#include "vectors.clh"

// No colour is brighter than white, though guesses beside lamps may say so. As 32-bit values.
int8 up_to_white(short8 colour) { return convert_int8(clamp(colour, (short)-16383, (short)16383)); }

// Eight pixels of blue, green and red.
void to_yuv(short8 blue, short8 green, short8 red, short8* y, short8* u, short8* v) {
    const int8 b = up_to_white(blue), g = up_to_white(green), r = up_to_white(red);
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

// Turns the mean, in which white is `norm`, back into B, G and R, 0 to `rawsat`. Eight pixels a work item; the last one
// of a row steps back to stay inside it.
kernel void Knl_Normalize(global const int* pimgOut, int lPitchOut, global ushort* output, int lPitchOutput, int rawsat,
                          int norm) {
    const int x = min((int)get_global_id(0) * 8, lPitchOutput / 3 - 8);
    const int row = get_global_id(1);
    global const ushort* mean = (global const ushort*)pimgOut + row * lPitchOut + 3 * x;
    const float scale = (float)rawsat / (STEPS * norm);
    const float zero = ZERO * scale;
    const float8 s0 = convert_float8(vload8(0, mean)) * scale - zero;
    const float8 s1 = convert_float8(vload8(1, mean)) * scale - zero;
    const float8 s2 = convert_float8(vload8(2, mean)) * scale - zero;
    const float8 y = {s0.s036, s1.s147, s2.s25};
    const float8 u = {s0.s147, s1.s25, s2.s036};
    const float8 v = {s0.s25, s1.s036, s2.s147};

    const float8 blue = 1.00001393f * y + 1.77205419f * u - 0.00022980f * v;
    const float8 green = 1.00018667f * y - 0.34405128f * u - 0.71405371f * v;
    const float8 red = 1.00003649f * y + 0.00006451f * u + 1.40209955f * v;
    const float8 white = rawsat;
    const ushort8 b = convert_ushort8(clamp(blue, 0.0f, white) + 0.5f);
    const ushort8 g = convert_ushort8(clamp(green, 0.0f, white) + 0.5f);
    const ushort8 r = convert_ushort8(clamp(red, 0.0f, white) + 0.5f);
    global ushort* out = output + row * lPitchOutput + 3 * x;
    vstore8((ushort8)(b.s0, g.s0, r.s0, b.s1, g.s1, r.s1, b.s2, g.s2), 0, out);
    vstore8((ushort8)(r.s2, b.s3, g.s3, r.s3, b.s4, g.s4, r.s4, b.s5), 1, out);
    vstore8((ushort8)(g.s5, r.s5, b.s6, g.s6, r.s6, b.s7, g.s7, r.s7), 2, out);
}
