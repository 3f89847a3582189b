// How much of a frame counts in each place: its differences from the reference over 7 x 7 pixels, against those that
// noise alone would make. All images have the shape of the luminance.
#include "launch.h"
#include "samples.clh"
#include "window.clh"

// The sum of seven pixels of a row around each of four columns from `x` on, the outermost pixels repeated.
int4 row_sum(global const short* row, int x, int width) {
    int4 sum = 0;
    if (x >= 3 && x + 7 <= width) {
        for (int k = -3; k <= 3; ++k) sum += convert_int4(vload4(0, row + x + k));
        return sum;
    }
    for (int k = x - 3; k <= x + 3; ++k)
        sum += (int4)(row[clamp(k, 0, width - 1)], row[clamp(k + 1, 0, width - 1)], row[clamp(k + 2, 0, width - 1)],
                      row[clamp(k + 3, 0, width - 1)]);
    return sum;
}

kernel void Knl_Box0_7x7_step1(global const short* lum, global int* sums, Shape shape) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    vstore4(row_sum(lum + y * shape.pitch, x, shape.cols), 0, sums + y * shape.pitch + x);
}

// The variance that noise alone gives to the reference luminance, from its local mean.
kernel void Knl_Box0_7x7_step2(global const int* sums, global float* noise, Shape shape, NoiseModel model) {
    const int x = get_global_id(0) * 8;
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    const float8 mean = convert_float8(window_sum(sums, shape, x, y)) * (1.0f / 49.0f);
    vstore8(model.by_light * mean + model.always, 0, noise + y * shape.pitch + x);
}

// Of the expected square of a difference: makes a pixel count half, whatever its neighbours say. Twice as much is no
// noise, and then they don't hear of it: nothing would be merged around lamps, letters and people otherwise, since
// their edges lie a little beside in each frame, or move.
#define CLEAR 8.0f

// What a pixel tells its neighbours: that it is one of them and, below that bit, its difference in fine steps.
#define PIXEL_BIT 20
#define FINE 1024.0f

int8 told(int8 difference, float8 noise) {
    const float8 size = convert_float8(difference) / noise;
    return select((int8)(0), (1 << PIXEL_BIT) + convert_int8(size * FINE), size < 2 * CLEAR);
}

// What eight pixels of a row tell from `x` on, the outermost ones repeated.
int8 told_from(global const int* difference, global const float* noise, int x, int cols) {
    if (x >= 0 && x + 8 <= cols) return told(vload8(0, difference + x), vload8(0, noise + x));
    const int8 i = clamp(x + (int8)(0, 1, 2, 3, 4, 5, 6, 7), 0, cols - 1);
    return told((int8)(difference[i.s0], difference[i.s1], difference[i.s2], difference[i.s3], difference[i.s4],
                       difference[i.s5], difference[i.s6], difference[i.s7]),
                (float8)(noise[i.s0], noise[i.s1], noise[i.s2], noise[i.s3], noise[i.s4], noise[i.s5], noise[i.s6],
                         noise[i.s7]));
}

// The sum of what seven pixels of a row tell, around each of eight columns.
kernel void Knl_Box_7x7_step1(global const int* difference, global const float* noise, global int* sums, Shape shape) {
    const int x = get_global_id(0) * 8;
    const int row = get_global_id(1) * shape.pitch;
    const int16 all = (int16)(told_from(difference + row, noise + row, x - 3, shape.cols),
                              told_from(difference + row, noise + row, x + 5, shape.cols));
    vstore8(all.s01234567 + all.s12345678 + all.s23456789 + all.s3456789a + all.s456789ab + all.s56789abc +
                all.s6789abcd,
            0, sums + row + x);
}

// Of two areas beside each other, between the rows of areas.
float2 trust_at(global const float* trust, Shape areas, int x, int y) {
    const float row = clamp((y + 0.5f) / AREA - 0.5f, 0.0f, areas.rows - 1.0f);
    const int top = row, bottom = min(top + 1, areas.rows - 1);
    return mix(vload2(0, trust + top * areas.pitch + x), vload2(0, trust + bottom * areas.pitch + x), row - top);
}

// How steep the reference is at each of eight pixels, squared.
float8 steepness(global const short* lum, Shape shape, int x, int y) {
    global const short* row = lum + y * shape.pitch;
    global const short* below = lum + min(y + 1, shape.rows - 1) * shape.pitch;
    global const short* above = lum + max(y - 1, 0) * shape.pitch;
    const float8 across = eight_samples(row, x + 1, shape.cols, 1) - eight_samples(row, x - 1, shape.cols, 1);
    const float8 down = eight_samples(below, x, shape.cols, 1) - eight_samples(above, x, shape.cols, 1);
    return across * across + down * down;
}

// The squares at eight pixels. One that stands out alone is noise of the reference, which has to go.
float8 own_difference(global const int* difference, Shape shape, int x, int y) {
    const float8 here = convert_float8(vload8(0, difference + y * shape.pitch + x));
    const float8 above = convert_float8(vload8(0, difference + max(y - 1, 0) * shape.pitch + x));
    const float8 below = convert_float8(vload8(0, difference + min(y + 1, shape.rows - 1) * shape.pitch + x));
    return fmin(here, (above + here + below) * (1.0f / 3.0f));
}

#define OWN_EDGE 0.01f  // of its steepness: what an edge itself would lose by being merged
#define MOST_NOISE 2.2f // of the expected square around a pixel; counts half

// Up to what leaves nothing of a weight.
float8 fourth_power(float8 value) {
    const float8 square = fmin(value * value, 1e4f);
    return square * square;
}

// How much of the frame counts, 0 to 1024: all of it where the difference is noise, nothing where it is more. The mean
// around a pixel tells the two apart so well that the curve is steep: it keeps faint ghosts out without a loss where
// nothing moves. `trust` is that in whole areas.
kernel void Knl_Box_7x7_step2(global const int* sums, global const int* difference, global const float* noise,
                              global const short* lum, global short* weight, Shape shape, global const float* trust,
                              Shape areas) {
    const int x = get_global_id(0) * 8;
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    const int at = y * shape.pitch + x;
    const int8 around = window_sum(sums, shape, x, y);
    const float8 pixels = fmax(convert_float8(around >> PIXEL_BIT), 1.0f);
    const float8 expected = vload8(0, noise + at);
    const float8 found = convert_float8(around & ((1 << PIXEL_BIT) - 1)) / (FINE * pixels) +
                         OWN_EDGE * steepness(lum, shape, x, y) / expected;
    const float8 own = own_difference(difference, shape, x, y) / (CLEAR * expected);
    const float8 doubt = (1.0f + fourth_power(fourth_power(found / MOST_NOISE))) * (1.0f + fourth_power(own));
    const float8 most = 1024.0f * trust_at(trust, areas, x / AREA, y).s00001111;
    vstore8(convert_short8(most / doubt + 0.5f), 0, weight + at);
}
