// A mean of blurred frames has lost waves along the ways that the hand took. What is known of them, and given back.

#include "cells.clh"
#include "number.clh"

// Notes how much of a frame counts, 1024 for all of it, on top of those before. Eight cells a work item.
kernel void Knl_count(global const ushort* weight, global ushort* counted, Shape shape, int first) {
    const int at = get_global_id(1) * shape.pitch + 8 * get_global_id(0);
    const ushort8 own = vload8(0, weight + at);
    vstore8(first ? own : vload8(0, counted + at) + own, 0, counted + at);
}

// How much of what was found the mean lacks indeed: the product of the two, and the square of what was found. Where
// things moved, or stood still while all around them moved, the mean has lost more or less than elsewhere.
kernel void Knl_compare_lost(global const short* reference, Shape reference_shape, global const short* mean,
                             Shape mean_shape, global const short* back, Shape cells, global float* products) {
    const int x = get_global_id(0), y = get_global_id(1);
    const int cell = y * cells.pitch + x;
    const float4 lacks = cell_at(reference, reference_shape, x, y) - cell_at(mean, mean_shape, x, y);
    const float4 found = convert_float4(vload4(cell, back)) * (1.0f / BACK_STEPS);
    vstore2((float2)(dot(found, lacks), dot(found, found)), cell, products);
}

#define IN_NOISE 1.3f // makes up for what noise takes from the product where structure is faint

// Gives the mean what it lacks.
kernel void Knl_add_lost(global const short* back, global const float* products, Shape cells, global short* mean,
                         Shape mean_shape) {
    const int x = get_global_id(0), y = get_global_id(1);
    float2 sums = 0.0f;
    for (int row = max(y - 1, 0); row <= min(y + 1, cells.rows - 1); ++row)
        for (int column = max(x - 1, 0); column <= min(x + 1, cells.cols - 1); ++column)
            sums += vload2(row * cells.pitch + column, products);
    const float share = clamp(IN_NOISE * sums.s0 / (sums.s1 + 1e-3f), 0.0f, 1.0f);
    const float4 found = convert_float4(vload4(y * cells.pitch + x, back)) * (1.0f / BACK_STEPS);
    // Nearer to black or white, but not beyond.
    const float4 level = clamp(cell_at(mean, mean_shape, x, y) + share * found, (float)-FULL_RANGE, (float)FULL_RANGE);
    const short4 samples = nearest4(level);
    global short* cell = mean + 2 * (y * mean_shape.pitch + x);
    vstore2(samples.lo, 0, cell);
    vstore2(samples.hi, 0, cell + mean_shape.pitch);
}
