// The mean of the frames: each one is moved onto the reference and added where both show the same thing.

#include "launch.h"
#include "number.clh"
#include "samples.clh"

float4 four(const float* values) { return (float4)(values[0], values[1], values[2], values[3]); }

// Starts the mean with the reference.
kernel void Knl_Fusion_1(global const short* reference, Shape shape, global short* mean, Shape mean_shape) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    mean[y * mean_shape.pitch + x] = reference[y * shape.pitch + x];
}

// Y, U and V of the eight pixels that a row of four cells has.
typedef struct {
    float8 left, middle, right;
} Pixels;

// The same value for all that belongs to a cell.
Pixels by_cell(float4 values) {
    const Pixels pixels = {values.s00000011, values.s11112222, values.s22333333};
    return pixels;
}

Pixels eight_pixels(global const short* yuv) {
    const Pixels pixels = {convert_float8(vload8(0, yuv)), convert_float8(vload8(1, yuv)),
                           convert_float8(vload8(2, yuv))};
    return pixels;
}

// From a frame, where four cells were found. Mostly they lie beside each other there, too.
Pixels found_pixels(global const short* yuv, int4 at, bool together) {
    if (together) return eight_pixels(yuv + at.s0);
    const short8 first = vload8(0, yuv + at.s0), second = vload8(0, yuv + at.s1);
    const short8 third = vload8(0, yuv + at.s2), last = vload8(0, yuv + at.s3);
    const Pixels pixels = {convert_float8((short8)(first.s0123, first.s45, second.s01)),
                           convert_float8((short8)(second.s2345, third.s0123)),
                           convert_float8((short8)(third.s45, last.s0123, last.s45))};
    return pixels;
}

Pixels between(Pixels from, Pixels to, Pixels part) {
    const Pixels pixels = {from.left + (to.left - from.left) * part.left,
                           from.middle + (to.middle - from.middle) * part.middle,
                           from.right + (to.right - from.right) * part.right};
    return pixels;
}

// What the sensor sees of them in a row of cells, whose two places see so much of U and V.
float8 samples_of(Pixels p, float2 of_u, float2 of_v) {
    const float8 y = {p.left.s036, p.middle.s147, p.right.s25};
    const float8 u = {p.left.s147, p.middle.s25, p.right.s036};
    const float8 v = {p.left.s25, p.middle.s036, p.right.s147};
    return y + (float8)(of_u, of_u, of_u, of_u) * u + (float8)(of_v, of_v, of_v, of_v) * v;
}

void add_row(global short* mean, float8 own, float8 found, float8 share, int count) {
    const float8 level = own + (found - own) * share;
    const float8 before = count > 2 ? convert_float8(vload8(0, mean)) : own;
    vstore8(nearest8(before + (level - before) * (1.0f / count)), 0, mean);
}

// How steeply the share of the next pixel rises from one pixel of a frame to the other. Pixels that are mixed share
// their noise, and the denoiser takes that for structure. Where the noise is stronger than the light, the nearer pixel
// counts almost alone: it is less than half a pixel astray, and nobody sees it there.
float4 how_steep(float4 noise, NoiseModel model) {
    const float4 light = fmax((noise - model.always) / model.by_light, 0.1f);
    return clamp(noise / (light * light), 1.0f, 8.0f);
}

// Brings one frame into the mean, which is one of `count` frames then: `weight` / 1024 of the frame where the flow
// found the pixel, the rest of the reference. The mean begins with the second frame. It has the samples of a RAW frame,
// as the reference has: other colours are made of them in the end. Flow and weight hold for a whole 2 x 2 cell. A work
// item takes four cells of a row, whose end has room for them all.
kernel void Knl_Fusion_25(global const short* frame, global const short* reference, Shape reference_shape,
                          global const float* flow, global const ushort* weight, global const float* noise,
                          NoiseModel model, global short* mean, Shape mean_shape, MergeShapes shapes,
                          CellColours colours, int count) {
    const int cols = shapes.yuv.cols, rows = shapes.yuv.rows, pitch = shapes.yuv.pitch;
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    const float8 moves = vload8(x, flow + y * shapes.flow.pitch);
    const int4 column = 8 * x + (int4)(0, 2, 4, 6);
    const float4 from_x = convert_float4(column) + 2.0f * moves.even, from_y = 2 * y + 2.0f * moves.odd;
    // Cells and their neighbours to the right and below, all inside the frame; else the reference stands alone.
    const int4 left = clamp(convert_int4(from_x), 0, cols - 4), top = clamp(convert_int4(from_y), 0, rows - 3);
    const float4 beside = from_x - convert_float4(left) - 0.5f, below = from_y - convert_float4(top) - 0.5f;
    const float4 counts = convert_float4(vload4(x, weight + y * shapes.lum.pitch)) * (1.0f / 1024.0f);
    const float8 share = select((float4)0.0f, counts, fmax(fabs(beside), fabs(below)) <= 0.5f).s00112233;

    const float4 steep = how_steep(vload4(x, noise + y * shapes.lum.pitch), model);
    const Pixels part_x = by_cell(clamp(beside * steep + 0.5f, 0.0f, 1.0f));
    const Pixels part_y = by_cell(clamp(below * steep + 0.5f, 0.0f, 1.0f));
    const bool together = all(left - column == left.s0 - column.s0 && top == top.s0);
    const int4 at = top * pitch + 3 * left;
    Pixels row[3];
#pragma unroll
    for (int i = 0; i < 3; ++i)
        row[i] = between(found_pixels(frame + i * pitch, at, together),
                         found_pixels(frame + i * pitch + 3, at, together), part_x);

    const float4 of_u = four(colours.of_u), of_v = four(colours.of_v);
    const float8 upper = samples_of(between(row[0], row[1], part_y), of_u.lo, of_v.lo);
    const float8 lower = samples_of(between(row[1], row[2], part_y), of_u.hi, of_v.hi);
    global const short* own = reference + 2 * y * reference_shape.pitch;
    global short* to = mean + 2 * y * mean_shape.pitch + 8 * x;
    add_row(to, eight_samples(own, 8 * x, cols, 1), upper, share, count);
    add_row(to + mean_shape.pitch, eight_samples(own + reference_shape.pitch, 8 * x, cols, 1), lower, share, count);
}
