// Dense inverse search on one pyramid level: patches of the reference look for their place in another frame, from where
// the coarser level found them. Good moves spread along the rows, then each patch descends to its own minimum.
#include "patch.clh"

// Sums of the gradients and their products over the columns of every patch, for one image row a work item.
kernel void Knl_precomputeStructureTensor_hor(global const short* I0x, global const short* I0y, int w, int h, int p,
                                              int ws, global float* I0xx_aux_ptr, global float* I0yy_aux_ptr,
                                              global float* I0xy_aux_ptr, global float* I0x_aux_ptr,
                                              global float* I0y_aux_ptr, int patch_size, int patch_stride,
                                              int patch_size_half, int border_size) {
    const int y = get_global_id(0);
    if (y >= h) return;
    for (int patch = 0; patch < ws; ++patch) {
        const int from = y * p + patch * patch_stride;
        float8 xx = 0.0f, yy = 0.0f, xy = 0.0f, sx = 0.0f, sy = 0.0f;
        for (int x = 0; x < patch_size; x += 8) {
            const float8 dx = convert_float8(vload8(0, I0x + from + x));
            const float8 dy = convert_float8(vload8(0, I0y + from + x));
            xx += dx * dx;
            yy += dy * dy;
            xy += dx * dy;
            sx += dx;
            sy += dy;
        }
        const int to = y * ws + patch;
        I0xx_aux_ptr[to] = sum8(xx);
        I0yy_aux_ptr[to] = sum8(yy);
        I0xy_aux_ptr[to] = sum8(xy);
        I0x_aux_ptr[to] = sum8(sx);
        I0y_aux_ptr[to] = sum8(sy);
    }
}

// Completes them over the rows of every patch, for one column of patches a work item.
kernel void Knl_precomputeStructureTensor_ver(global const float* I0xx_aux_ptr, global const float* I0yy_aux_ptr,
                                              global const float* I0xy_aux_ptr, global const float* I0x_aux_ptr,
                                              global const float* I0y_aux_ptr, int w, int h, int p, int ws,
                                              global float* I0xx_ptr, global float* I0yy_ptr, global float* I0xy_ptr,
                                              global float* I0x_ptr, global float* I0y_ptr, int patch_size,
                                              int patch_stride, int patch_size_half, int border_size) {
    const int column = get_global_id(0);
    if (column >= ws) return;
    const int hs = (h - patch_size) / patch_stride + 1;
    for (int patch = 0; patch < hs; ++patch) {
        float xx = 0.0f, yy = 0.0f, xy = 0.0f, sx = 0.0f, sy = 0.0f;
        for (int y = 0; y < patch_size; ++y) {
            const int from = (patch * patch_stride + y) * ws + column;
            xx += I0xx_aux_ptr[from];
            yy += I0yy_aux_ptr[from];
            xy += I0xy_aux_ptr[from];
            sx += I0x_aux_ptr[from];
            sy += I0y_aux_ptr[from];
        }
        const int to = patch * ws + column;
        I0xx_ptr[to] = xx;
        I0yy_ptr[to] = yy;
        I0xy_ptr[to] = xy;
        I0x_ptr[to] = sx;
        I0y_ptr[to] = sy;
    }
}

// The sweeps carry good moves along a row of patches, one row a work item: each patch takes its neighbour's move when
// that fits better than its own.

// To the right, starting from the coarser level.
kernel void Knl_patch_inverse_search_fwd_1(global const float2* U_ptr, global const uchar* I0_ptr,
                                           global const uchar* I1_ptr, int u_pitch, int i1_pitch, int w, int h, int p,
                                           int ws, int hs, global float2* S_ptr, int patch_size, int patch_stride,
                                           int patch_size_half, int border_size) {
    const int row = get_global_id(0);
    if (row >= hs) return;
    float2 previous = START(0, row);
    S_ptr[row * ws] = previous;
    for (int column = 1; column < ws; ++column) {
        const float2 own = START(column, row);
        if (COST(column, row, own) <= COST(column, row, previous)) previous = own;
        S_ptr[row * ws + column] = previous;
    }
}

// To the left.
kernel void Knl_patch_inverse_search_bwd_1(global const uchar* I0_ptr, global const uchar* I1_ptr, int w, int h, int p,
                                           int ws, int hs, global float2* S_ptr, int i1_pitch, int s_pitch,
                                           int patch_size, int patch_stride, int patch_size_half, int border_size) {
    const int row = get_global_id(0);
    if (row >= hs) return;
    float2 previous = S_ptr[row * ws + ws - 1];
    for (int column = ws - 2; column >= 0; --column) {
        const float2 own = S_ptr[row * ws + column];
        if (COST(column, row, own) <= COST(column, row, previous)) previous = own;
        S_ptr[row * ws + column] = previous;
    }
}

// Gradient descent on the cost of one patch. The gradients are those of the reference, so that their products are
// summed once for all frames; a Sobel gradient is eight times the slope.
float2 descend(float2 start, global const uchar* patch, int p, global const uchar* I1, int i1_pitch,
               global const short* dx, global const short* dy, float xx, float yy, float xy, float sx, float sy,
               int steps, int x, int y, int w, int h, int patch_size, int border_size) {
    const float count = patch_size * patch_size;
    xx -= sx * sx / count;
    yy -= sy * sy / count;
    xy -= sx * sy / count;
    const float determinant = xx * yy - xy * xy;
    if (determinant <= 1e-3f * xx * yy + 1.0f) return start; // no texture, or along one line only

    float2 move = start, best = start;
    float least = FLT_MAX;
    for (int step = 0; step < steps; ++step) {
        const Place place = place_patch(I1, i1_pitch, x, y, move, w, h, patch_size, border_size);
        float8 sum = 0.0f, squares = 0.0f, along_x = 0.0f, along_y = 0.0f;
        for (int c = 0; c < patch_size; c += 8) {
            global const uchar* frame = place.corner + c;
            float8 above = mix(load8(frame), load8(frame + 1), place.part.x);
            for (int r = 0; r < patch_size; ++r) {
                frame += i1_pitch;
                const float8 below = mix(load8(frame), load8(frame + 1), place.part.x);
                const float8 apart = mix(above, below, place.part.y) - load8(patch + r * p + c);
                sum += apart;
                squares += apart * apart;
                along_x += apart * convert_float8(vload8(0, dx + r * p + c));
                along_y += apart * convert_float8(vload8(0, dy + r * p + c));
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
    return length(best - start) <= patch_size ? best : start;
}

#define DESCEND(start)                                                                                                 \
    descend(start, I0_ptr + from, p, I1_ptr, i1_pitch, I0x_ptr + from, I0y_ptr + from, xx_ptr[patch], yy_ptr[patch],   \
            xy_ptr[patch], x_ptr[patch], y_ptr[patch], num_inner_iter, column * patch_stride, row * patch_stride, w,   \
            h, patch_size, border_size)

// One patch a work item.
kernel void Knl_patch_inverse_search_fwd_2(global const float2* U_ptr, global const uchar* I0_ptr,
                                           global const uchar* I1_ptr, global const short* I0x_ptr,
                                           global const short* I0y_ptr, global const float* xx_ptr,
                                           global const float* yy_ptr, global const float* xy_ptr,
                                           global const float* x_ptr, global const float* y_ptr, int u_pitch,
                                           int i1_pitch, int w, int h, int p, int ws, int hs, int num_inner_iter,
                                           global float2* S_ptr, int patch_size, int patch_stride, int patch_size_half,
                                           int border_size) {
    const int column = get_global_id(0);
    const int row = get_global_id(1);
    if (column >= ws || row >= hs) return;
    const int patch = row * ws + column;
    const int from = row * patch_stride * p + column * patch_stride;
    S_ptr[patch] = DESCEND(S_ptr[patch]);
}

kernel void Knl_patch_inverse_search_bwd_2(global const uchar* I0_ptr, global const uchar* I1_ptr,
                                           global const short* I0x_ptr, global const short* I0y_ptr,
                                           global const float* xx_ptr, global const float* yy_ptr,
                                           global const float* xy_ptr, global const float* x_ptr,
                                           global const float* y_ptr, int w, int h, int p, int ws, int hs,
                                           int num_inner_iter, global float2* S_ptr, int i1_pitch, int s_pitch,
                                           int patch_size, int patch_stride, int patch_size_half, int border_size) {
    const int column = get_global_id(0);
    const int row = get_global_id(1);
    if (column >= ws || row >= hs) return;
    const int patch = row * ws + column;
    const int from = row * patch_stride * p + column * patch_stride;
    S_ptr[patch] = DESCEND(S_ptr[patch]);
}
