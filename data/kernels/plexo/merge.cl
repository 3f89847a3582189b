// The mean of the frames: each one is moved onto the reference and added where both show the same thing.

#include "accumulator.clh"
#include "cell_colours.clh"
#include "launch.h"
#include "number.clh"
#include "vectors.clh"

// Starts the mean with the reference.
kernel void Knl_Fusion_1(global const short* reference, global ushort* mean, Shape shape) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    const int3 yuv = convert_int3(vload3(x, reference + y * shape.pitch));
    vstore3(convert_ushort3(yuv * STEPS + ZERO), x, mean + y * shape.pitch);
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

// `change` is what a frame would add to the reference.
void add_row(global ushort* mean, float16 own, float16 change, int count) {
    const float part = 1.0f / count;
    float16 before = own * STEPS + ZERO;
    if (count > 2) before = convert_float16((ushort16)(vload8(0, mean), vload4(2, mean), vload4(2, mean)));
    const float16 level = before * (1.0f - part) + own * (STEPS * part) + change * (STEPS * part);
    const ushort16 after = convert_ushort16(level + (ZERO * part + 0.5f));
    vstore8(after.lo, 0, mean);
    vstore4(after.s89ab, 2, mean);
}

float16 four_pixels(global const short* yuv) {
    return convert_float16((short16)(vload8(0, yuv), vload4(2, yuv), vload4(2, yuv)));
}

// How steeply the share of the next pixel rises from one pixel of a frame to the other. Pixels that are mixed share
// their noise, and the denoiser takes that for structure. Where the noise is stronger than the light, the nearer pixel
// counts almost alone: it is less than half a pixel astray, and nobody sees it there.
float2 how_steep(float2 noise, NoiseModel model) {
    const float2 light = fmax((noise - model.always) / model.by_light, 0.1f);
    return clamp(noise / (light * light), 1.0f, 8.0f);
}

// What the sensor would see in two cells that show this. `upper` and `lower` are their rows.
short8 two_cells(float16 upper, float16 lower, CellColours colours) {
    const float4 left = colours_of(upper.lo, lower.lo, colours);
    const float4 right = colours_of((float8)(upper.s6789, upper.sab, 0.0f, 0.0f),
                                    (float8)(lower.s6789, lower.sab, 0.0f, 0.0f), colours);
    return nearest8((float8)(left, right));
}

// Brings one frame into the mean, which is one of `count` frames then: `weight` / 1024 of the frame where the flow
// found the pixel, the rest of the reference. The mean begins with the second frame. Flow and weight hold for a whole 2
// x 2 cell. A work item takes two cells of a row, whose end has room for both. What it merges goes to `cells`, too, if
// `wanted`.
kernel void Knl_Fusion_25(global const short* frame, global const short* reference, global const float* flow,
                          global const ushort* weight, global const float* noise, NoiseModel model, global ushort* mean,
                          MergeShapes shapes, int count, CellColours colours, global short* cells, int wanted) {
    const int cols = shapes.yuv.cols, rows = shapes.yuv.rows, pitch = shapes.yuv.pitch;
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    const float4 from = (float4)(4 * x, 2 * y, 4 * x + 2, 2 * y) + 2.0f * vload4(x, flow + y * shapes.flow.pitch);
    // A cell and its neighbours to the right and below, all inside the frame; else the reference stands alone.
    const int4 corner = clamp(convert_int4(from), 0, (int4)(cols - 4, rows - 3, cols - 4, rows - 3));
    const float4 between = from - convert_float4(corner);
    const float4 outside = fabs(between - 0.5f);
    const float2 found = convert_float2(vload2(x, weight + y * shapes.lum.pitch)) * (1.0f / 1024.0f);
    const float share0 = max(outside.s0, outside.s1) <= 0.5f ? found.s0 : 0.0f;
    const float share1 = max(outside.s2, outside.s3) <= 0.5f ? found.s1 : 0.0f;
    const float16 share = both(share0, share1);

    global const short* cell0 = frame + corner.s1 * pitch + 3 * corner.s0;
    global const short* cell1 = frame + corner.s3 * pitch + 3 * corner.s2;
    const float2 steep = how_steep(vload2(x, noise + y * shapes.lum.pitch), model);
    const float4 part = clamp((between - 0.5f) * steep.s0011 + 0.5f, 0.0f, 1.0f);
    const float16 row0 = both(place_row(cell0, part.s0), place_row(cell1, part.s2));
    const float16 row1 = both(place_row(cell0 + pitch, part.s0), place_row(cell1 + pitch, part.s2));
    const float16 row2 = both(place_row(cell0 + 2 * pitch, part.s0), place_row(cell1 + 2 * pitch, part.s2));
    const float16 part_y = both(part.s1, part.s3);

    const int to = 2 * y * pitch + 12 * x;
    const float16 own0 = four_pixels(reference + to), own1 = four_pixels(reference + to + pitch);
    const float16 change0 = row0 + (row1 - row0) * part_y - own0, change1 = row1 + (row2 - row1) * part_y - own1;
    add_row(mean + to, own0, change0 * share, count);
    add_row(mean + to + pitch, own1, change1 * share, count);
    if (wanted)
        vstore8(two_cells(own0 + change0 * share, own1 + change1 * share, colours), x,
                cells + 4 * y * shapes.lum.pitch);
}
