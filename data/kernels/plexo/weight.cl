// How much of a frame counts in each place: its differences from the reference over 7 x 7 pixels, against those that
// noise alone would make. All images have the shape of the luminance.
#include "launch.h"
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
float8 window_mean(global const int* sums, Shape shape, int x, int y) {
    int8 sum = 0;
    for (int k = y - 3; k <= y + 3; ++k) sum += vload8(0, sums + clamp(k, 0, shape.rows - 1) * shape.pitch + x);
    return convert_float8(sum) * (1.0f / 49.0f);
}

kernel void Knl_Box0_7x7_step1(global const short* lum, global int* sums, Shape shape) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    vstore4(row_sum_short(lum + y * shape.pitch, x, shape.cols), 0, sums + y * shape.pitch + x);
}

// The variance that noise alone gives to the reference luminance, from its local mean.
kernel void Knl_Box0_7x7_step2(global const int* sums, global float* noise, Shape shape, NoiseModel model) {
    const int x = get_global_id(0) * 8;
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    vstore8(model.by_light * window_mean(sums, shape, x, y) + model.always, 0, noise + y * shape.pitch + x);
}

kernel void Knl_Box_7x7_step1(global const int* difference, global int* sums, Shape shape) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    vstore4(row_sum_int(difference + y * shape.pitch, x, shape.cols), 0, sums + y * shape.pitch + x);
}

// Between the four nearest points of a grid.
float between_points(global const float* values, Grid grid, int x, int y) {
    const float column = clamp((float)(x - grid.points.first) / grid.points.stride, 0.0f, grid.cols - 1.0f);
    const float row = clamp((float)(y - grid.points.first) / grid.points.stride, 0.0f, grid.rows - 1.0f);
    const int left = column, top = row;
    const int right = min(left + 1, grid.cols - 1), bottom = min(top + 1, grid.rows - 1);
    return mix(mix(values[top * grid.cols + left], values[top * grid.cols + right], column - left),
               mix(values[bottom * grid.cols + left], values[bottom * grid.cols + right], column - left), row - top);
}

// Eight pixels of a row from `x` on, the outermost repeated.
float8 pixels_from(global const short* row, int x, int cols) {
    if (x >= 0 && x + 8 <= cols) return convert_float8(vload8(0, row + x));
    const int8 at = clamp(x + (int8)(0, 1, 2, 3, 4, 5, 6, 7), 0, cols - 1);
    return (float8)(row[at.s0], row[at.s1], row[at.s2], row[at.s3], row[at.s4], row[at.s5], row[at.s6], row[at.s7]);
}

// How steep the reference is at each of eight pixels, squared.
float8 steepness(global const short* lum, Shape shape, int x, int y) {
    global const short* row = lum + y * shape.pitch;
    global const short* below = lum + min(y + 1, shape.rows - 1) * shape.pitch;
    global const short* above = lum + max(y - 1, 0) * shape.pitch;
    const float8 across = pixels_from(row, x + 1, shape.cols) - pixels_from(row, x - 1, shape.cols);
    const float8 down = pixels_from(below, x, shape.cols) - pixels_from(above, x, shape.cols);
    return across * across + down * down;
}

#define OWN_EDGE 0.01f // of its steepness: what an edge itself would lose by being merged

// How much of the frame counts, 0 to 1024: all of it where the difference is noise, nothing where it is far more. The
// steep curve keeps faint ghosts out without a loss where nothing moves. `trust` is that in the patches of the flow.
kernel void Knl_Box_7x7_step2(global const int* sums, global const float* noise, global const short* lum,
                              global short* weight, Shape shape, global const float* trust, Grid patches) {
    const int x = get_global_id(0) * 8;
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    const float8 expected = vload8(0, noise + y * shape.pitch + x);
    const float8 found = window_mean(sums, shape, x, y) + OWN_EDGE * steepness(lum, shape, x, y);
    const float8 excess = found / (2.5f * expected); // 1: counts half
    const float8 square = excess * excess;
    float4 left = 1024.0f, right = 1024.0f; // at most
    if (patches.cols > 0) {
        left *= between_points(trust, patches, x + 2, y);
        right *= between_points(trust, patches, x + 6, y);
    }
    vstore8(convert_short8((float8)(left, right) / (1.0f + square * square) + 0.5f), 0, weight + y * shape.pitch + x);
}
