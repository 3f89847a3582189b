// Faint movers hide in the noise of single pixels, but not in the mean of an area, nor in its colour.

#include "launch.h"
#include "vectors.clh"

// How far beside an edge the flow may find it, squared, in cells; places are rounded to pixels here.
#define ASTRAY 0.1f

#define STEP 8.0f // of the luminance, in normalised samples

// Y, U, V and a value to ignore, for one pixel of each quarter of an area.
short16 pixels_at(global const short* image, int4 at) {
    return (short16)(vload4(0, image + at.s0), vload4(0, image + at.s1), vload4(0, image + at.s2),
                     vload4(0, image + at.s3));
}

// What 2 x 2 cells show in each quarter of an area: the sum, and how much they differ.
typedef struct {
    float16 sum, range;
} Quarters;

// One pixel of each cell is enough: it was made of all samples around it. The next cell lies `step` pixels away. Beyond
// the border the outermost cells are repeated.
Quarters quarters_at(global const short* image, Shape shape, int step, int4 x, int4 y) {
    const int last_x = shape.cols - step, last_y = shape.rows - step;
    const int4 left = 3 * clamp(x, 0, last_x), right = 3 * clamp(x + step, 0, last_x);
    const int4 above = shape.pitch * clamp(y, 0, last_y), below = shape.pitch * clamp(y + step, 0, last_y);
    const short16 a = pixels_at(image, above + left), b = pixels_at(image, above + right);
    const short16 c = pixels_at(image, below + left), d = pixels_at(image, below + right);
    const Quarters quarters = {
        convert_float16(convert_int16(a) + convert_int16(b) + convert_int16(c) + convert_int16(d)),
        convert_float16(convert_int16(max(max(a, b), max(c, d))) - convert_int16(min(min(a, b), min(c, d))))};
    return quarters;
}

float4 sum_of_quarters(float16 v) { return v.s0123 + v.s4567 + v.s89ab + v.scdef; }

// For each area the sum of what its quarters differ in, in Y, U and V, and the reference's light; then that of the
// squares, and what these add up to. Beside edges the difference counts against what the flow's errors explain.
kernel void Knl_sum_areas(global const short* frame, global const short* reference, global const float* flow,
                          global const float* noise, MergeShapes shapes, global float* sums, Shape areas) {
    const int x = get_global_id(0), y = get_global_id(1);
    const int4 column = min(AREA * x + (int4)(0, AREA / 2, 0, AREA / 2), shapes.lum.cols - 1);
    const int4 row = min(AREA * y + (int4)(0, 0, AREA / 2, AREA / 2), shapes.lum.rows - 1);
    const int4 at = row * shapes.flow.pitch + 2 * column, noise_at = row * shapes.lum.pitch + column;
    const float8 moves =
        (float8)(vload2(0, flow + at.s0), vload2(0, flow + at.s1), vload2(0, flow + at.s2), vload2(0, flow + at.s3));
    const int8 rounded = convert_int8(floor(2.0f * moves + 0.5f));
    const Quarters found = quarters_at(frame, shapes.yuv, 2, 2 * column + rounded.even, 2 * row + rounded.odd);
    const Quarters own = quarters_at(reference, shapes.cells, 1, column, row);

    const float16 edge = fmax(found.range, own.range), steep = edge * edge;
    const float4 expected =
        STEP * STEP * (float4)(noise[noise_at.s0], noise[noise_at.s1], noise[noise_at.s2], noise[noise_at.s3]);
    const float4 share = 0.25f * sqrt(expected / (expected + ASTRAY * (steep.s048c + steep.s159d + steep.s26ae)));
    const float16 apart = (found.sum - own.sum) * share.s0000111122223333;
    const float light = 0.25f * (own.sum.s0 + own.sum.s4 + own.sum.s8 + own.sum.sc);
    const float3 squares = sum_of_quarters(apart * apart).s012;
    vstore8((float8)(sum_of_quarters(apart).s012, light, squares, squares.x + squares.y + squares.z),
            y * areas.cols + x, sums);
}

#define FLICKER 0.01f // of the light: what lamps do
#define NOISY 8.0f    // times the squares of the calmest area: single pixels show what moves there
#define CHANCE 9.0f   // what noise rarely adds up to in Y, U and V, in variances of their means
#define CLEAR 3.0f    // beyond that; counts half

// From 0 to 1, how far a frame shows the light and the colours of the reference in 3 x 3 areas around each. What
// plainly moves in one of them is left out: nothing would be merged around it otherwise.
kernel void Knl_trust_areas(global const float* sums, global float* trust, Shape areas) {
    const int x = get_global_id(0), y = get_global_id(1);
    // Beyond the border the outermost areas are repeated.
    const int columns[3] = {max(x - 1, 0), x, min(x + 1, areas.cols - 1)};
    const int rows[3] = {max(y - 1, 0) * areas.cols, y * areas.cols, min(y + 1, areas.rows - 1) * areas.cols};
    float calmest = INFINITY;
#pragma unroll
    for (int i = 0; i < 9; ++i) calmest = fmin(calmest, sums[8 * (rows[i / 3] + columns[i % 3]) + 7]);
    float8 all = 0.0f;
#pragma unroll
    for (int i = 0; i < 9; ++i) {
        const float8 area = vload8(rows[i / 3] + columns[i % 3], sums);
        all += area.s7 <= NOISY * (calmest + 1.0f) ? area : (float8)(0.0f);
    }
    const float3 shift = fmax(fabs(all.s012) - FLICKER * fabs(all.s3), 0.0f);
    const float3 found = shift * shift / (all.s456 + 1.0f);
    const float clear = fmax(found.x + found.y + found.z - CHANCE, 0.0f) / CLEAR;
    trust[y * areas.pitch + x] = 1.0f / (1.0f + clear * clear);
}
