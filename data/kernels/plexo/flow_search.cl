// Dense inverse search on one pyramid level: patches of the reference look for their place in another frame, from where
// the coarser level found them. Good moves spread along the rows, then each patch descends to its own minimum.
#include "patch.clh"

// Sums of the gradients and their products over the columns of every patch, for one image row a work item.
kernel void Knl_precomputeStructureTensor_hor(global const short* gradient_x, global const short* gradient_y,
                                              Patches level, global float* row_xx, global float* row_yy,
                                              global float* row_xy, global float* row_x, global float* row_y) {
    const int y = get_global_id(0);
    if (y >= level.reference.rows) return;
    for (int patch = 0; patch < level.cols; ++patch) {
        const int from = y * level.reference.pitch + patch * level.stride;
        float8 xx = 0.0f, yy = 0.0f, xy = 0.0f, sx = 0.0f, sy = 0.0f;
        for (int x = 0; x < level.size; x += 8) {
            const float8 dx = convert_float8(vload8(0, gradient_x + from + x));
            const float8 dy = convert_float8(vload8(0, gradient_y + from + x));
            xx += dx * dx;
            yy += dy * dy;
            xy += dx * dy;
            sx += dx;
            sy += dy;
        }
        const int to = y * level.cols + patch;
        row_xx[to] = sum8(xx);
        row_yy[to] = sum8(yy);
        row_xy[to] = sum8(xy);
        row_x[to] = sum8(sx);
        row_y[to] = sum8(sy);
    }
}

// Completes them over the rows of every patch, for one column of patches a work item.
kernel void Knl_precomputeStructureTensor_ver(global const float* row_xx, global const float* row_yy,
                                              global const float* row_xy, global const float* row_x,
                                              global const float* row_y, Patches level, global float* patch_xx,
                                              global float* patch_yy, global float* patch_xy, global float* patch_x,
                                              global float* patch_y) {
    const int column = get_global_id(0);
    if (column >= level.cols) return;
    for (int patch = 0; patch < level.rows; ++patch) {
        float xx = 0.0f, yy = 0.0f, xy = 0.0f, sx = 0.0f, sy = 0.0f;
        for (int y = 0; y < level.size; ++y) {
            const int from = (patch * level.stride + y) * level.cols + column;
            xx += row_xx[from];
            yy += row_yy[from];
            xy += row_xy[from];
            sx += row_x[from];
            sy += row_y[from];
        }
        const int to = patch * level.cols + column;
        patch_xx[to] = xx;
        patch_yy[to] = yy;
        patch_xy[to] = xy;
        patch_x[to] = sx;
        patch_y[to] = sy;
    }
}

// The sweeps carry good moves along a row of patches, one row a work item: each patch takes its neighbour's move when
// that fits better than its own.

// To the right, starting from the coarser level.
kernel void Knl_patch_inverse_search_fwd_1(global const uchar* reference, global const uchar* frame, Patches level,
                                           global const float* starts, Shape starts_shape, global float2* moves) {
    const int row = get_global_id(0);
    if (row >= level.rows) return;
    float2 previous = start_of(starts, starts_shape, 0, row);
    moves[row * level.cols] = previous;
    for (int column = 1; column < level.cols; ++column) {
        const float2 own = start_of(starts, starts_shape, column, row);
        if (cost_of(reference, frame, level, column, row, own) <=
            cost_of(reference, frame, level, column, row, previous))
            previous = own;
        moves[row * level.cols + column] = previous;
    }
}

// To the left.
kernel void Knl_patch_inverse_search_bwd_1(global const uchar* reference, global const uchar* frame, Patches level,
                                           global float2* moves) {
    const int row = get_global_id(0);
    if (row >= level.rows) return;
    float2 previous = moves[row * level.cols + level.cols - 1];
    for (int column = level.cols - 2; column >= 0; --column) {
        const float2 own = moves[row * level.cols + column];
        if (cost_of(reference, frame, level, column, row, own) <=
            cost_of(reference, frame, level, column, row, previous))
            previous = own;
        moves[row * level.cols + column] = previous;
    }
}

// Gradient descent on the cost of one patch at (x, y). The gradients are those of the reference, so that their products
// are summed once for all frames; a Sobel gradient is eight times the slope.
float2 descend(float2 start, global const uchar* patch, global const uchar* frame_image, Patches level,
               global const short* dx, global const short* dy, float xx, float yy, float xy, float sx, float sy,
               int steps, int x, int y) {
    const int pitch = level.reference.pitch;
    const float count = level.size * level.size;
    xx -= sx * sx / count;
    yy -= sy * sy / count;
    xy -= sx * sy / count;
    const float determinant = xx * yy - xy * xy;
    if (determinant <= 1e-3f * xx * yy + 1.0f) return start; // no texture, or along one line only

    float2 move = start, best = start;
    float least = FLT_MAX;
    for (int step = 0; step < steps; ++step) {
        const Place place = place_patch(frame_image, level, x, y, move);
        float8 sum = 0.0f, squares = 0.0f, along_x = 0.0f, along_y = 0.0f;
        for (int c = 0; c < level.size; c += 8) {
            global const uchar* frame = place.corner + c;
            float8 above = mix(load8(frame), load8(frame + 1), place.part.x);
            for (int r = 0; r < level.size; ++r) {
                frame += level.frame.pitch;
                const float8 below = mix(load8(frame), load8(frame + 1), place.part.x);
                const float8 apart = mix(above, below, place.part.y) - load8(patch + r * pitch + c);
                sum += apart;
                squares += apart * apart;
                along_x += apart * convert_float8(vload8(0, dx + r * pitch + c));
                along_y += apart * convert_float8(vload8(0, dy + r * pitch + c));
                above = below;
            }
        }
        const float mean = sum8(sum) / count;
        const float cost = sum8(squares) - mean * mean * count;
        if (cost >= least) break;
        least = cost;
        best = move;
        const float bx = sum8(along_x) - mean * sx;
        const float by = sum8(along_y) - mean * sy;
        const float2 change = (float2)(yy * bx - xy * by, xx * by - xy * bx) * (8.0f / determinant);
        move -= change;
        if (dot(change, change) < 1e-4f) break;
    }
    // A patch that ran away from where it started has lost its way.
    return length(best - start) <= level.size ? best : start;
}

// One patch a work item. There is one kernel after each sweep.
#define DESCENT(name)                                                                                                  \
    kernel void name(global const uchar* reference, global const uchar* frame, Patches level,                          \
                     global const short* gradient_x, global const short* gradient_y, global const float* xx,           \
                     global const float* yy, global const float* xy, global const float* x, global const float* y,     \
                     int steps, global float2* moves) {                                                                \
        const int column = get_global_id(0);                                                                           \
        const int row = get_global_id(1);                                                                              \
        if (column >= level.cols || row >= level.rows) return;                                                         \
        const int patch = row * level.cols + column;                                                                   \
        const int from = row * level.stride * level.reference.pitch + column * level.stride;                           \
        moves[patch] =                                                                                                 \
            descend(moves[patch], reference + from, frame, level, gradient_x + from, gradient_y + from, xx[patch],     \
                    yy[patch], xy[patch], x[patch], y[patch], steps, column * level.stride, row * level.stride);       \
    }
DESCENT(Knl_patch_inverse_search_fwd_2)
DESCENT(Knl_patch_inverse_search_bwd_2)
