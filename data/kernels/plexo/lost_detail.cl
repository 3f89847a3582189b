// A mean of blurred frames has lost waves along the ways that the hand took. What is known of them, and given back.

#include "accumulator.clh"
#include "cell_colours.clh"
#include "launch.h"
#include "number.clh"
#include "vectors.clh"

float4 reference_cell(global const short* yuv, int pitch, CellColours colours) {
    global const short* below = yuv + pitch;
    return colours_of(convert_float8((short8)(vload4(0, yuv), vload2(2, yuv), 0, 0)),
                      convert_float8((short8)(vload4(0, below), vload2(2, below), 0, 0)), colours);
}
float4 mean_cell(global const ushort* yuv, int pitch, CellColours colours) {
    global const ushort* below = yuv + pitch;
    const float8 upper = convert_float8((ushort8)(vload4(0, yuv), vload2(2, yuv), 0, 0)) - ZERO;
    const float8 lower = convert_float8((ushort8)(vload4(0, below), vload2(2, below), 0, 0)) - ZERO;
    return colours_of(upper, lower, colours) * (1.0f / STEPS);
}

// What the sensor would see in each cell of the reference.
kernel void Knl_see_cells(global const short* reference, Shape yuv, CellColours colours, global short* out,
                          Shape cells) {
    const int x = get_global_id(0), y = get_global_id(1);
    const float4 cell = reference_cell(reference + 2 * y * yuv.pitch + 6 * x, yuv.pitch, colours);
    vstore4(nearest4(cell), y * cells.pitch + x, out);
}

// Notes how much of a frame counts, 1024 for all of it, on top of those before. Eight cells a work item.
kernel void Knl_count(global const ushort* weight, global ushort* counted, Shape shape, int first) {
    const int at = get_global_id(1) * shape.pitch + 8 * get_global_id(0);
    const ushort8 own = vload8(0, weight + at);
    vstore8(first ? own : vload8(0, counted + at) + own, 0, counted + at);
}

#define ENOUGH 0.5f // of the other frames

// Cuts out patches that begin at `corners`: what the reference shows in each cell, then the mean of the `others`, which
// is NOT_SHOWN where too little of them counts. One work item a cell.
kernel void Knl_cut_cells(global const short* reference, global const ushort* mean, Shape yuv,
                          global const ushort* counted, Shape cells, int others, CellColours colours,
                          global const int* corners, global short* out) {
    const int i = get_global_id(0), patch = get_global_id(1);
    const int x = corners[2 * patch] + i % WAVE_PATCH, y = corners[2 * patch + 1] + i / WAVE_PATCH;
    const int from = 2 * y * yuv.pitch + 6 * x;
    const float4 own = reference_cell(reference + from, yuv.pitch, colours);
    const float4 all = mean_cell(mean + from, yuv.pitch, colours);
    const float count = counted[y * cells.pitch + x] * (1.0f / 1024.0f);
    const float4 rest = clamp(own + (all - own) * ((others + 1) / count), NOT_SHOWN + 1.0f, 32767.0f);
    const float8 both = (float8)(own, count < ENOUGH * others ? NOT_SHOWN : rest);
    vstore8(nearest8(both), patch * WAVE_PATCH * WAVE_PATCH + i, out);
}

// How much of what was found the mean lacks indeed: the product of the two, and the square of what was found. Where
// things moved, or stood still while all around them moved, the mean has lost more or less than elsewhere.
kernel void Knl_compare_lost(global const short* reference, global const ushort* mean, Shape yuv,
                             global const short* back, Shape cells, CellColours colours, global float* products) {
    const int x = get_global_id(0), y = get_global_id(1);
    const int from = 2 * y * yuv.pitch + 6 * x, cell = y * cells.pitch + x;
    const float4 lacks =
        reference_cell(reference + from, yuv.pitch, colours) - mean_cell(mean + from, yuv.pitch, colours);
    const float4 found = convert_float4(vload4(cell, back)) * (1.0f / BACK_STEPS);
    vstore2((float2)(dot(found, lacks), dot(found, found)), cell, products);
}

// Brings Y of a cell of the mean nearer to black or white, but not beyond.
void add_to_cell(global ushort* yuv, int pitch, float4 change) {
    const float4 before = {yuv[0], yuv[3], yuv[pitch], yuv[pitch + 3]};
    const ushort4 after = convert_ushort4(clamp(before + change + 0.5f, 0.0f, 65535.0f));
    yuv[0] = after.s0;
    yuv[3] = after.s1;
    yuv[pitch] = after.s2;
    yuv[pitch + 3] = after.s3;
}

#define IN_NOISE 1.3f // makes up for what noise takes from the product where structure is faint

// Gives the mean what it lacks.
kernel void Knl_add_lost(global const short* back, global const float* products, Shape cells, global ushort* mean,
                         Shape yuv) {
    const int x = get_global_id(0), y = get_global_id(1);
    float2 sums = 0.0f;
    for (int row = max(y - 1, 0); row <= min(y + 1, cells.rows - 1); ++row)
        for (int column = max(x - 1, 0); column <= min(x + 1, cells.cols - 1); ++column)
            sums += vload2(row * cells.pitch + column, products);
    const float share = clamp(IN_NOISE * sums.s0 / (sums.s1 + 1e-3f), 0.0f, 1.0f);
    const float4 found = convert_float4(vload4(y * cells.pitch + x, back)) * ((float)STEPS / BACK_STEPS);
    add_to_cell(mean + 2 * y * yuv.pitch + 6 * x, yuv.pitch, share * found);
}
