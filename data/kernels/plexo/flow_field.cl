// From the moves of patches to a field of moves.
#include "patch.clh"

// The first `count` of eight points.
void store_points(float16 points, int count, global float* to) {
    if (count >= 8) {
        vstore16(points, 0, to);
        return;
    }
    float8 rest = points.lo;
    if (count & 4) {
        vstore8(rest, 0, to);
        rest = points.hi;
        to += 8;
    }
    if (count & 2) {
        vstore4(rest.lo, 0, to);
        rest.lo = rest.hi;
        to += 4;
    }
    if (count & 1) vstore2(rest.s01, 0, to);
}

// The move of every pixel: between the middles of the four nearest patches, those that fit this pixel well counting
// most. A work item takes the pixels of one row between two patches; the outermost go on to the edge.
kernel void Knl_densification(global const uchar* restrict reference, global const uchar* restrict frame, Patches level,
                              global const float2* restrict patch_moves, global float* restrict moves,
                              Shape moves_shape) {
    const int left = get_global_id(0);
    const int y = get_global_id(1);
    const int w = level.reference.cols, h = level.reference.rows;
    const int cols = level.cols, rows = level.rows, stride = level.stride, middle = level.size / 2;
    // Beyond the middles of the outermost patches the field goes on a little, where large patches keep it smooth.
    const float beyond = level.size > 8 ? 0.35f : 0.0f;
    const float from_top = clamp((y + 0.5f - middle) / stride, -beyond, rows - 1 + beyond);
    const int top = clamp((int)from_top, 0, max(rows - 2, 0));
    const int right = min(left + 1, cols - 1), bottom = min(top + 1, rows - 1);
    const bool between = from_top >= 0.0f && from_top <= rows - 1;
    const float2 corners[4] = {patch_moves[top * cols + left], patch_moves[top * cols + right],
                               patch_moves[bottom * cols + left], patch_moves[bottom * cols + right]};

    const int start = left > 0 ? left * stride + middle : 0;
    const int end = left + 2 < cols ? (left + 1) * stride + middle : w;
    for (int next = start; next < end; next += 8) {
        const int x = min(next, w - 8);
        const float8 column = x + (float8)(0, 1, 2, 3, 4, 5, 6, 7);
        const float8 from_left = clamp((column + 0.5f - middle) / stride, -beyond, cols - 1 + beyond);
        const float8 share_right = from_left - left;
        const int8 inside = from_left >= 0.0f && from_left <= cols - 1.0f;
        const float8 here = load8(reference + y * level.reference.pitch + x);
        float8 sum_x = 0.0f, sum_y = 0.0f, weights = 0.0f;
#pragma unroll
        for (int corner = 0; corner < 4; ++corner) {
            const float2 move = corners[corner];
            const int there_x = clamp((int)floor(x + move.x + 0.5f) + level.border, 0, w + 2 * level.border - 8);
            const int there_y = clamp((int)floor(y + move.y + 0.5f), 0, h - 1) + level.border;
            const float8 apart = fabs(load8(frame + there_y * level.frame.pitch + there_x) - here);
            const float8 least = between ? (inside ? fmax(apart, 2.0f) : 2.0f) : 2.0f;
            const float8 share =
                (corner & 1 ? share_right : 1.0f - share_right) * (corner & 2 ? from_top - top : top + 1 - from_top);
            const float8 weight = share / least;
            sum_x += weight * move.x;
            sum_y += weight * move.y;
            weights += weight;
        }
        float16 points;
        points.even = sum_x / weights;
        points.odd = sum_y / weights;
        store_points(points, end - x, moves + y * moves_shape.pitch + 2 * x);
    }
}
