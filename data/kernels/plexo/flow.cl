// Dense inverse search: where does each pixel of the reference lie in another frame? On every pyramid level, square
// patches of the reference look for their place in the frame; then every pixel takes the mean of the patches that
// cover it.
//
// Patches start every `patch_stride` pixels: `ws` of them in a row, `hs` rows. Whatever is stored for patches has
// rows of `ws`. I0 is the reference, I1 the frame inside a border of `border_size`, which is never less than
// `patch_size`. Pitches count elements of one number, also where the pointer is one to pairs.

float sum8(float8 v) {
    const float4 four = v.lo + v.hi;
    return four.x + four.y + four.z + four.w;
}

float8 load8(global const uchar* p) { return convert_float8(vload8(0, p)); }

// Where a patch of I0 lies in I1 after a move: its pixel to the upper left, and how far it is from there.
typedef struct {
    global const uchar* corner;
    float2 part;
} Place;

Place place_patch(global const uchar* I1, int i1_pitch, int x, int y, float2 move, int w, int h, int patch_size,
                  int border_size) {
    // At least one row and one column of the patch stay inside the frame.
    const float2 low = border_size - patch_size + 1;
    const float2 high = {border_size + w - 1, border_size + h - 1};
    const float2 at = clamp((float2)(x, y) + border_size + move, low, high);
    const float2 corner = floor(at);
    Place place = {I1 + (int)corner.y * i1_pitch + (int)corner.x, at - corner};
    return place;
}

// The sum of squared differences between a patch and its place, apart from a difference in brightness.
float patch_cost(global const uchar* patch, int pitch, Place place, int i1_pitch, int patch_size) {
    float8 sum = 0.0f, squares = 0.0f;
    for (int x = 0; x < patch_size; x += 8) {
        global const uchar* frame = place.corner + x;
        float8 above = mix(load8(frame), load8(frame + 1), place.part.x);
        for (int y = 0; y < patch_size; ++y) {
            frame += i1_pitch;
            const float8 below = mix(load8(frame), load8(frame + 1), place.part.x);
            const float8 apart = mix(above, below, place.part.y) - load8(patch + y * pitch + x);
            sum += apart;
            squares += apart * apart;
            above = below;
        }
    }
    const float total = sum8(sum);
    return sum8(squares) - total * total / (patch_size * patch_size);
}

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

// The cost of a patch after a move.
#define COST(column, row, move)                                                                                        \
    patch_cost(I0_ptr + (row) * patch_stride * p + (column) * patch_stride, p,                                         \
               place_patch(I1_ptr, i1_pitch, (column) * patch_stride, (row) * patch_stride, move, w, h, patch_size,    \
                           border_size),                                                                               \
               i1_pitch, patch_size)

// The move that the coarser level found for the middle of a patch.
#define START(column, row)                                                                                             \
    vload2((column) * patch_stride + patch_size_half,                                                                  \
           (global const float*)U_ptr + ((row) * patch_stride + patch_size_half) * u_pitch)

// The four sweeps carry good moves along a line of patches: each patch takes its neighbour's move when that fits
// better than its own. One line a work item.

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
kernel void Knl_patch_inverse_search_fwd_2(
    global const float2* U_ptr, global const uchar* I0_ptr, global const uchar* I1_ptr, global const short* I0x_ptr,
    global const short* I0y_ptr, global const float* xx_ptr, global const float* yy_ptr, global const float* xy_ptr,
    global const float* x_ptr, global const float* y_ptr, int u_pitch, int i1_pitch, int w, int h, int p, int ws,
    int hs, int num_inner_iter, global float2* S_ptr, int patch_size, int patch_stride, int patch_size_half,
    int border_size) {
    const int column = get_global_id(0);
    const int row = get_global_id(1);
    if (column >= ws || row >= hs) return;
    const int patch = row * ws + column;
    const int from = row * patch_stride * p + column * patch_stride;
    S_ptr[patch] = DESCEND(S_ptr[patch]);
}

kernel void Knl_patch_inverse_search_bwd_2(
    global const uchar* I0_ptr, global const uchar* I1_ptr, global const short* I0x_ptr, global const short* I0y_ptr,
    global const float* xx_ptr, global const float* yy_ptr, global const float* xy_ptr, global const float* x_ptr,
    global const float* y_ptr, int w, int h, int p, int ws, int hs, int num_inner_iter, global float2* S_ptr,
    int i1_pitch, int s_pitch, int patch_size, int patch_stride, int patch_size_half, int border_size) {
    const int column = get_global_id(0);
    const int row = get_global_id(1);
    if (column >= ws || row >= hs) return;
    const int patch = row * ws + column;
    const int from = row * patch_stride * p + column * patch_stride;
    S_ptr[patch] = DESCEND(S_ptr[patch]);
}

// The finest level has many small patches: moves spread along rows and columns, and Min_ptr carries the cost of each
// patch's present move from sweep to sweep. As small patches see much noise, a neighbour's move must be clearly better.
#define CLEARLY 0.9f

kernel void Knl_patch_inverse_search_fwd0_1(global const float2* U_ptr, global const uchar* I0_ptr,
                                            global const uchar* I1_ptr, int u_pitch, int i1_pitch, int w, int h, int p,
                                            int ws, int hs, global float2* S_ptr, global float* Min_ptr,
                                            int patch_size, int patch_stride, int patch_size_half, int border_size) {
    const int row = get_global_id(0);
    if (row >= hs) return;
    float2 previous = START(0, row);
    for (int column = 0; column < ws; ++column) {
        const float2 own = START(column, row);
        float least = COST(column, row, own);
        if (column > 0) {
            const float cost = COST(column, row, previous);
            if (cost < CLEARLY * least) least = cost;
            else previous = own;
        }
        S_ptr[row * ws + column] = previous;
        Min_ptr[row * ws + column] = least;
    }
}

// Gives a patch the neighbour's move when that costs less.
#define SPREAD(column, row, neighbour)                                                                                 \
    {                                                                                                                  \
        const int patch = (row) * ws + (column);                                                                       \
        const float2 other = S_ptr[neighbour];                                                                         \
        const float cost = COST(column, row, other);                                                                   \
        if (cost < CLEARLY * Min_ptr[patch]) {                                                                         \
            S_ptr[patch] = other;                                                                                      \
            Min_ptr[patch] = cost;                                                                                     \
        }                                                                                                              \
    }

kernel void Knl_patch_inverse_search_bwd_ver(global const uchar* I0_ptr, global const uchar* I1_ptr, int w, int h,
                                             int p, int ws, int hs, global float2* S_ptr, global float* Min_ptr,
                                             int i1_pitch, int s_pitch, int patch_size, int patch_stride,
                                             int patch_size_half, int border_size) {
    const int column = get_global_id(0);
    if (column >= ws) return;
    for (int row = hs - 2; row >= 0; --row) SPREAD(column, row, patch + ws)
}

kernel void Knl_patch_inverse_search_fwd_ver(global const float2* U_ptr, global const uchar* I0_ptr,
                                             global const uchar* I1_ptr, int u_pitch, int i1_pitch, int w, int h,
                                             int p, int ws, int hs, global float2* S_ptr, global float* Min_ptr,
                                             int patch_size, int patch_stride, int patch_size_half, int border_size) {
    const int column = get_global_id(0);
    if (column >= ws) return;
    for (int row = 1; row < hs; ++row) SPREAD(column, row, patch - ws)
}

// Moves a patch to the least cost nearby. A small patch alone would follow the noise, so a wider window around it
// decides, and the more noise is left, the more it is held back by where it came from.
#define WINDOW 24
float2 settle(float2 start, global const uchar* I0, int p, global const uchar* I1, int i1_pitch, int x, int y, int w,
              int h, int border_size) {
    x = clamp(x, 0, w - WINDOW);
    y = clamp(y, 0, h - WINDOW);
    const float2 high = {w + 2 * border_size - WINDOW - 1, h + 2 * border_size - WINDOW - 1};
    const float count = WINDOW * WINDOW;
    global const uchar* window = I0 + y * p + x;
    float2 move = start;
    for (int step = 0; step < 2; ++step) {
        const float2 at = clamp((float2)(x, y) + border_size + move, 0.0f, high);
        const int left_column = at.x, top_row = at.y;
        const float part_x = at.x - left_column, part_y = at.y - top_row;
        float8 sum = 0.0f, squares = 0.0f, sx = 0.0f, sy = 0.0f, xx = 0.0f, yy = 0.0f, xy = 0.0f, bx = 0.0f, by = 0.0f;
        for (int c = 0; c < WINDOW; c += 8) {
            global const uchar* frame = I1 + top_row * i1_pitch + left_column + c;
            float8 left = load8(frame), right = load8(frame + 1);
            float8 above = mix(left, right, part_x), slope_above = right - left;
            for (int r = 0; r < WINDOW; ++r) {
                frame += i1_pitch;
                left = load8(frame), right = load8(frame + 1);
                const float8 below = mix(left, right, part_x), slope_below = right - left;
                const float8 apart = mix(above, below, part_y) - load8(window + r * p + c);
                const float8 dx = mix(slope_above, slope_below, part_y);
                const float8 dy = below - above;
                sum += apart;
                squares += apart * apart;
                sx += dx;
                sy += dy;
                xx += dx * dx;
                yy += dy * dy;
                xy += dx * dy;
                bx += dx * apart;
                by += dy * apart;
                above = below;
                slope_above = slope_below;
            }
        }
        const float mean = sum8(sum) / count, mx = sum8(sx), my = sum8(sy);
        const float cost = sum8(squares) - mean * mean * count;
        const float hold = cost + 1.0f;
        const float a = sum8(xx) - mx * mx / count + hold;
        const float b = sum8(xy) - mx * my / count;
        const float d = sum8(yy) - my * my / count + hold;
        const float2 pull = (float2)(sum8(bx) - mx * mean, sum8(by) - my * mean) + hold * (move - start);
        move -= (float2)(d * pull.x - b * pull.y, a * pull.y - b * pull.x) / (a * d - b * b);
    }
    return length(move - start) < 1.0f ? move : start;
}

kernel void Knl_patch_inverse_search_bwd0_1(global const uchar* I0_ptr, global const uchar* I1_ptr, int w, int h,
                                            int p, int ws, int hs, global float2* S_ptr, global float* Min_ptr,
                                            int i1_pitch, int s_pitch, int patch_size, int patch_stride,
                                            int patch_size_half, int border_size) {
    const int row = get_global_id(0);
    if (row >= hs) return;
    for (int column = ws - 2; column >= 0; --column) SPREAD(column, row, patch + 1)
    const int reach = (WINDOW - patch_size) / 2;
    for (int column = 0; column < ws; ++column)
        S_ptr[row * ws + column] = settle(S_ptr[row * ws + column], I0_ptr, p, I1_ptr, i1_pitch,
                                          column * patch_stride - reach, row * patch_stride - reach, w, h, border_size);
}

// The move of every pixel: between the middles of the four nearest patches, those that fit this pixel well counting
// most. Here i1 has no border.
kernel void Knl_densification(global const float2* restrict S_ptr, global const uchar* restrict i0,
                              global const uchar* restrict i1, int w, int h, int p, int ws,
                              global float2* restrict U_ptr, int u_pitch, int patch_size, int patch_stride,
                              int patch_size_half, int border_size) {
    const size_t column = get_global_id(0); // as size_t, compilers see that neighbours lie beside each other
    const int x = column;
    const int y = get_global_id(1);

    const int hs = (h - patch_size) / patch_stride + 1;
    // Beyond the middles of the outermost patches the field goes on a little; that of small patches is too rough for it.
    const float beyond = patch_size > 8 ? 0.35f : 0.0f;
    const float from_left = clamp((x + 0.5f - patch_size_half) / patch_stride, -beyond, ws - 1 + beyond);
    const float from_top = clamp((y + 0.5f - patch_size_half) / patch_stride, -beyond, hs - 1 + beyond);
    const int left = clamp((int)from_left, 0, max(ws - 2, 0)), top = clamp((int)from_top, 0, max(hs - 2, 0));
    const int right = min(left + 1, ws - 1), bottom = min(top + 1, hs - 1);
    const bool between = from_left >= 0.0f && from_top >= 0.0f && from_left <= ws - 1 && from_top <= hs - 1;

    const int here = i0[y * p + column];
    float sum_x = 0.0f, sum_y = 0.0f, weights = 0.0f;
#pragma unroll
    for (int corner = 0; corner < 4; ++corner) {
        const float share_x = (corner & 1) ? from_left - left : left + 1 - from_left;
        const float share_y = (corner & 2) ? from_top - top : top + 1 - from_top;
        global const float* move =
            (global const float*)S_ptr + 2 * (((corner & 2) ? bottom : top) * ws + ((corner & 1) ? right : left));
        const int there_x = clamp((int)(x + move[0] + 0.5f), 0, w - 1);
        const int there_y = clamp((int)(y + move[1] + 0.5f), 0, h - 1);
        const int difference = i1[there_y * p + there_x] - here;
        const int apart = max(difference, -difference);
        const float weight = share_x * share_y / (between ? max(2, apart) : 2);
        sum_x += weight * move[0];
        sum_y += weight * move[1];
        weights += weight;
    }
    global float* to = (global float*)U_ptr + y * u_pitch + 2 * column;
    to[0] = sum_x / weights;
    to[1] = sum_y / weights;
}
