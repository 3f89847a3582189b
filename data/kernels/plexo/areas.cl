// Faint movers hide in the noise of single pixels, but not in the mean of an area, nor in its colour.

#include "launch.h"

// How far beside an edge the flow may find it, squared, in cells; places are rounded to pixels here.
#define ASTRAY 0.1f

#define STEP 8.0f // of the luminance, in normalised samples

// Beyond the border the outermost pixels are repeated.
int3 pixel_at(global const short* image, Shape shape, int x, int y) {
    return convert_int3(vload3(clamp(x, 0, shape.cols - 1), image + clamp(y, 0, shape.rows - 1) * shape.pitch));
}

// What 2 x 2 cells differ in, in Y, U and V, and the reference's light. One pixel of each cell is enough: it was made
// of all samples around it. Beside edges the difference counts against what the flow's errors explain.
float4 compare_cells(global const short* frame, global const short* reference, Shape shape, int2 from, int2 to,
                     float noise) {
    int3 found = 0, own = 0;
    int3 least = 32767, most = -32768, own_least = 32767, own_most = -32768;
    for (int cell = 0; cell < 4; ++cell) {
        const int right = cell % 2 * 2, down = cell / 2 * 2;
        const int3 there = pixel_at(frame, shape, from.x + right, from.y + down);
        const int3 here = pixel_at(reference, shape, to.x + right, to.y + down);
        found += there, own += here;
        least = min(least, there), most = max(most, there);
        own_least = min(own_least, here), own_most = max(own_most, here);
    }
    const float3 edge = convert_float3(max(most - least, own_most - own_least));
    const float share = sqrt(noise / (noise + ASTRAY * dot(edge, edge)));
    return 0.25f * (float4)(convert_float3(found - own) * share, own.x);
}

// For each area the sum of these, then that of the squares.
kernel void Knl_sum_areas(global const short* frame, global const short* reference, global const float* flow,
                          global const float* noise, MergeShapes shapes, global float* sums, Shape areas) {
    const int x = get_global_id(0), y = get_global_id(1);
    float4 sum = 0.0f, squares = 0.0f;
    for (int part = 0; part < 4; ++part) {
        const int column = min(AREA * x + part % 2 * (AREA / 2), shapes.lum.cols - 1);
        const int row = min(AREA * y + part / 2 * (AREA / 2), shapes.lum.rows - 1);
        const int2 to = {2 * column, 2 * row};
        const float2 move = vload2(column, flow + row * shapes.flow.pitch);
        const int2 from = to + convert_int2(floor(2.0f * move + 0.5f));
        const float expected = noise[row * shapes.lum.pitch + column] * (STEP * STEP);
        const float4 apart = compare_cells(frame, reference, shapes.yuv, from, to, expected);
        sum += apart;
        squares += apart * apart;
    }
    vstore8((float8)(sum, squares), y * areas.cols + x, sums);
}

#define FLICKER 0.01f // of the light: what lamps do
#define NOISY 8.0f    // times the squares of the calmest area: single pixels show what moves there
#define CHANCE 9.0f   // what noise rarely adds up to in Y, U and V, in variances of their means
#define CLEAR 3.0f    // beyond that; counts half

// From 0 to 1, how far a frame shows the light and the colours of the reference in 3 x 3 areas around each. What
// plainly moves in one of them is left out: nothing would be merged around it otherwise.
kernel void Knl_trust_areas(global const float* sums, global float* trust, Shape areas) {
    const int x = get_global_id(0), y = get_global_id(1);
    float8 around[9];
    float calmest = INFINITY;
    for (int i = 0; i < 9; ++i) {
        const int column = clamp(x + i % 3 - 1, 0, areas.cols - 1), row = clamp(y + i / 3 - 1, 0, areas.rows - 1);
        around[i] = vload8(row * areas.cols + column, sums);
        calmest = fmin(calmest, around[i].s4 + around[i].s5 + around[i].s6);
    }
    float8 all = 0.0f;
    for (int i = 0; i < 9; ++i)
        if (around[i].s4 + around[i].s5 + around[i].s6 <= NOISY * (calmest + 1.0f)) all += around[i];
    const float3 shift = fmax(fabs(all.s012) - FLICKER * fabs(all.s3), 0.0f);
    const float3 found = shift * shift / (all.s456 + 1.0f);
    const float clear = fmax(found.x + found.y + found.z - CHANCE, 0.0f) / CLEAR;
    trust[y * areas.pitch + x] = 1.0f / (1.0f + clear * clear);
}
