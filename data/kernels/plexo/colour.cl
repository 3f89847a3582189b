// Between the demosaiced colours and the merged picture.

#include "launch.h"
#include "vectors.clh"
#include "yuv.clh"

// Sixteen pixels a work item.
kernel void Knl_BGR2YUV(global const short* blue_plane, global const short* green_plane, global const short* red_plane,
                        Shape shape, global short* yuv, Shape yuv_shape) {
    const int x = get_global_id(0);
    const int from = get_global_id(1) * shape.pitch;
    const short16 blue = vload16(x, blue_plane + from), green = vload16(x, green_plane + from),
                  red = vload16(x, red_plane + from);
    store_yuv(convert_int8(blue.even), convert_int8(green.even), convert_int8(red.even), convert_int8(blue.odd),
              convert_int8(green.odd), convert_int8(red.odd), yuv + get_global_id(1) * yuv_shape.pitch + 48 * x);
}

// Keeps the first pixel of each cell.
kernel void Knl_pick_cells(global const short* yuv, Shape yuv_shape, global short* cells, Shape shape) {
    const int x = get_global_id(0), y = get_global_id(1);
    global const short* from = yuv + 2 * y * yuv_shape.pitch + 6 * x;
    global short* to = cells + y * shape.pitch + 3 * x;
    for (int i = 0; i < 3; ++i) to[i] = from[i];
}

ushort8 samples_of(float8 colour, int white, int black) {
    return convert_ushort8(clamp(colour, -(float)black, (float)white) + (black + 0.5f));
}

// Turns eight pixels of Y, U and V back into B, G and R up to `white`, all `black` higher. They come as they lie.
void store_bgr(float8 s0, float8 s1, float8 s2, int white, int black, global ushort* out) {
    const float8 y = {s0.s036, s1.s147, s2.s25};
    const float8 u = {s0.s147, s1.s25, s2.s036};
    const float8 v = {s0.s25, s1.s036, s2.s147};

    const float8 blue = 1.00001393f * y + 1.77205419f * u - 0.00022980f * v;
    const float8 green = 1.00018667f * y - 0.34405128f * u - 0.71405371f * v;
    const float8 red = 1.00003649f * y + 0.00006451f * u + 1.40209955f * v;
    const ushort8 b = samples_of(blue, white, black);
    const ushort8 g = samples_of(green, white, black);
    const ushort8 r = samples_of(red, white, black);
    vstore8((ushort8)(b.s0, g.s0, r.s0, b.s1, g.s1, r.s1, b.s2, g.s2), 0, out);
    vstore8((ushort8)(r.s2, b.s3, g.s3, r.s3, b.s4, g.s4, r.s4, b.s5), 1, out);
    vstore8((ushort8)(g.s5, r.s5, b.s6, g.s6, r.s6, b.s7, g.s7, r.s7), 2, out);
}

// A whole picture, also in place. Eight pixels a work item: rows end with room for them.
kernel void Knl_Normalize(global const short* yuv, Shape yuv_shape, global ushort* output, Shape shape, int white,
                          int black) {
    const int x = get_global_id(0) * 8;
    const int row = get_global_id(1);
    global const short* from = yuv + row * yuv_shape.pitch + 3 * x;
    const float scale = (float)white / FULL_RANGE;
    store_bgr(convert_float8(vload8(0, from)) * scale, convert_float8(vload8(1, from)) * scale,
              convert_float8(vload8(2, from)) * scale, white, black, output + row * shape.pitch + 3 * x);
}

// The same from sums, in which white is `full`.
kernel void Knl_Normalize_plain(global const int* sums, global ushort* output, Shape shape, int full, int white,
                                int black) {
    const int x = get_global_id(0) * 8;
    const int at = get_global_id(1) * shape.pitch + 3 * x;
    const float scale = (float)white / full;
    store_bgr(convert_float8(vload8(0, sums + at)) * scale, convert_float8(vload8(1, sums + at)) * scale,
              convert_float8(vload8(2, sums + at)) * scale, white, black, output + at);
}
