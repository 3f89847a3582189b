// The search on the finest pyramid level, which has many small patches: moves spread along rows and columns, and
// Min_ptr carries the cost of each patch's present move from sweep to sweep.
#include "patch.clh"

// Small patches see much noise, so a neighbour's move must be clearly better.
#define CLEARLY 0.9f

kernel void Knl_patch_inverse_search_fwd0_1(global const float2* U_ptr, global const uchar* I0_ptr,
                                            global const uchar* I1_ptr, int u_pitch, int i1_pitch, int w, int h, int p,
                                            int ws, int hs, global float2* S_ptr, global float* Min_ptr, int patch_size,
                                            int patch_stride, int patch_size_half, int border_size) {
    const int row = get_global_id(0);
    if (row >= hs) return;
    float2 previous = START(0, row);
    for (int column = 0; column < ws; ++column) {
        const float2 own = START(column, row);
        float least = COST(column, row, own);
        if (column > 0) {
            const float cost = COST(column, row, previous);
            if (cost < CLEARLY * least)
                least = cost;
            else
                previous = own;
        }
        S_ptr[row * ws + column] = previous;
        Min_ptr[row * ws + column] = least;
    }
}

// Gives a patch the neighbour's move when that costs less.
#define SPREAD(column, row, neighbour)                                                                                 \
    {                                                                                                                  \
        const int patch = (row)*ws + (column);                                                                         \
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
                                             global const uchar* I1_ptr, int u_pitch, int i1_pitch, int w, int h, int p,
                                             int ws, int hs, global float2* S_ptr, global float* Min_ptr,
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

kernel void Knl_patch_inverse_search_bwd0_1(global const uchar* I0_ptr, global const uchar* I1_ptr, int w, int h, int p,
                                            int ws, int hs, global float2* S_ptr, global float* Min_ptr, int i1_pitch,
                                            int s_pitch, int patch_size, int patch_stride, int patch_size_half,
                                            int border_size) {
    const int row = get_global_id(0);
    if (row >= hs) return;
    for (int column = ws - 2; column >= 0; --column) SPREAD(column, row, patch + 1)
    const int reach = (WINDOW - patch_size) / 2;
    for (int column = 0; column < ws; ++column)
        S_ptr[row * ws + column] = settle(S_ptr[row * ws + column], I0_ptr, p, I1_ptr, i1_pitch,
                                          column * patch_stride - reach, row * patch_stride - reach, w, h, border_size);
}

// Noisy patches match noise about as well as the scene, so the camera's own motion takes them over wherever it costs
// little more. `camera` maps pixels of the reference: the rows of a 3 x 3 matrix whose last number is 1.
#define LITTLE_MORE 1.4f

float window_cost(global const uchar* window, int p, global const uchar* I1, int i1_pitch, float2 at, float2 high) {
    at = clamp(at, 0.0f, high);
    const float2 corner = floor(at);
    const Place place = {I1 + (int)corner.y * i1_pitch + (int)corner.x, at - corner};
    return patch_cost(window, p, place, i1_pitch, WINDOW);
}

kernel void Knl_follow_camera(global const uchar* I0_ptr, global const uchar* I1_ptr, int w, int h, int p, int ws,
                              int hs, global float2* S_ptr, int i1_pitch, int patch_size, int patch_stride,
                              int border_size, float8 camera) {
    const int column = get_global_id(0);
    const int row = get_global_id(1);
    if (column >= ws || row >= hs) return;
    const float2 middle = (float2)(column, row) * patch_stride + 0.5f * (patch_size - 1);
    const float2 seen = (float2)(dot(camera.s01, middle) + camera.s2, dot(camera.s34, middle) + camera.s5) /
                        (dot(camera.s67, middle) + 1.0f);
    const float2 move = seen - middle;

    const int reach = (WINDOW - patch_size) / 2;
    const int x = clamp(column * patch_stride - reach, 0, w - WINDOW);
    const int y = clamp(row * patch_stride - reach, 0, h - WINDOW);
    const float2 start = (float2)(x, y) + border_size;
    const float2 high = {w + 2 * border_size - WINDOW - 1, h + 2 * border_size - WINDOW - 1};
    const float own = window_cost(I0_ptr + y * p + x, p, I1_ptr, i1_pitch, start + S_ptr[row * ws + column], high);
    const float cost = window_cost(I0_ptr + y * p + x, p, I1_ptr, i1_pitch, start + move, high);
    // What has left the frame has no better place in it.
    const bool left = seen.x < 0.0f || seen.y < 0.0f || seen.x > w - 1 || seen.y > h - 1;
    if (left || cost <= LITTLE_MORE * own) S_ptr[row * ws + column] = move;
}

// Faint movers hide in the noise of single pixels, but not in the mean of an area. From 0 to 1, how far the brightness
// around each patch is that of the frame where the patch was found.
#define AREA 16
#define FLICKER 0.01f      // of the gray level: what lamps do
#define CLIPPED_NOISE 0.3f // of the difference: where noise ends at black, it lifts the mean
#define CLEAR_SHIFT 12.0f  // in variances of the mean; counts half

kernel void Knl_patch_trust(global const uchar* I0_ptr, global const uchar* I1_ptr, int w, int h, int p, int ws, int hs,
                            global const float2* S_ptr, global float* trust, int i1_pitch, int patch_size,
                            int patch_stride, int border_size) {
    const int column = get_global_id(0);
    const int row = get_global_id(1);
    if (column >= ws || row >= hs) return;
    const int reach = (AREA - patch_size) / 2;
    const int x = clamp(column * patch_stride - reach, 0, w - AREA);
    const int y = clamp(row * patch_stride - reach, 0, h - AREA);
    const float2 high = {w + 2 * border_size - AREA - 1, h + 2 * border_size - AREA - 1};
    const float2 at = clamp((float2)(x, y) + border_size + S_ptr[row * ws + column], 0.0f, high);
    const float2 corner = floor(at);
    const Place place = {I1_ptr + (int)corner.y * i1_pitch + (int)corner.x, at - corner};
    const float2 sums = patch_sums(I0_ptr + y * p + x, p, place, i1_pitch, AREA);

    const float count = AREA * AREA;
    const float gray = I0_ptr[(y + AREA / 2) * p + x + AREA / 2];
    const float leeway = FLICKER * gray + CLIPPED_NOISE * sqrt(sums.y / count);
    const float shift = fmax(fabs(sums.x) / count - leeway, 0.0f);
    const float clear = shift * shift * count * count / ((sums.y + 1.0f) * CLEAR_SHIFT);
    trust[row * ws + column] = 1.0f / (1.0f + clear * clear);
}
