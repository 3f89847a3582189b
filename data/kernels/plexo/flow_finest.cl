// The search on the finest pyramid level, which has many small patches: moves spread along rows and columns, and
// `costs` carries the cost of each patch's present move from sweep to sweep.
#include "patch.clh"

// Small patches see much noise, so a neighbour's move must be clearly better.
#define CLEARLY 0.9f

kernel void Knl_patch_inverse_search_fwd0_1(global const uchar* reference, global const uchar* frame, Patches level,
                                            global const float* starts, Shape starts_shape, global float2* moves,
                                            global float* costs) {
    const int row = get_global_id(0);
    if (row >= level.rows) return;
    float2 previous = start_of(starts, starts_shape, 0, row);
    for (int column = 0; column < level.cols; ++column) {
        const float2 own = start_of(starts, starts_shape, column, row);
        float least = cost_of(reference, frame, level, column, row, own);
        if (column > 0) {
            const float cost = cost_of(reference, frame, level, column, row, previous);
            if (cost < CLEARLY * least)
                least = cost;
            else
                previous = own;
        }
        moves[row * level.cols + column] = previous;
        costs[row * level.cols + column] = least;
    }
}

// Gives a patch the move of a neighbour, `away` patches from it, when that costs less.
void spread(global const uchar* reference, global const uchar* frame, Patches level, global float2* moves,
            global float* costs, int column, int row, int away) {
    const int patch = row * level.cols + column;
    const float2 other = moves[patch + away];
    const float cost = cost_of(reference, frame, level, column, row, other);
    if (cost < CLEARLY * costs[patch]) {
        moves[patch] = other;
        costs[patch] = cost;
    }
}

kernel void Knl_patch_inverse_search_bwd_ver(global const uchar* reference, global const uchar* frame, Patches level,
                                             global float2* moves, global float* costs) {
    const int column = get_global_id(0);
    if (column >= level.cols) return;
    for (int row = level.rows - 2; row >= 0; --row)
        spread(reference, frame, level, moves, costs, column, row, level.cols);
}

kernel void Knl_patch_inverse_search_fwd_ver(global const uchar* reference, global const uchar* frame, Patches level,
                                             global float2* moves, global float* costs) {
    const int column = get_global_id(0);
    if (column >= level.cols) return;
    for (int row = 1; row < level.rows; ++row) spread(reference, frame, level, moves, costs, column, row, -level.cols);
}

kernel void Knl_patch_inverse_search_bwd0_1(global const uchar* reference, global const uchar* frame, Patches level,
                                            global float2* moves, global float* costs) {
    const int row = get_global_id(0);
    if (row >= level.rows) return;
    for (int column = level.cols - 2; column >= 0; --column)
        spread(reference, frame, level, moves, costs, column, row, 1);
}
