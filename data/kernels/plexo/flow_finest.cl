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

// A window around a patch, inside the reference, and how far to the right and down it may lie in the frame.
typedef struct {
    int x, y;
    float2 high;
} Window;

Window window_around(Patches level, int column, int row, int size) {
    const Shape reference = level.reference;
    const int reach = (size - level.size) / 2;
    const int x = clamp(column * level.stride - reach, 0, reference.cols - size);
    const int y = clamp(row * level.stride - reach, 0, reference.rows - size);
    const Window window = {
        x, y, (float2)(reference.cols + 2 * level.border - size - 1, reference.rows + 2 * level.border - size - 1)};
    return window;
}

// Moves a patch to the least cost nearby. A small patch alone would follow the noise, so a wider window around it
// decides, and the more noise is left, the more it is held back by where it came from.
#define WINDOW 24
float2 settle(float2 start, global const uchar* reference, global const uchar* frame_image, Patches level, int column,
              int row) {
    const Window place = window_around(level, column, row, WINDOW);
    const int pitch = level.reference.pitch, frame_pitch = level.frame.pitch;
    const float count = WINDOW * WINDOW;
    global const uchar* window = reference + place.y * pitch + place.x;
    float2 move = start;
    for (int step = 0; step < 2; ++step) {
        const float2 at = clamp((float2)(place.x, place.y) + level.border + move, 0.0f, place.high);
        const int left_column = at.x, top_row = at.y;
        const float part_x = at.x - left_column, part_y = at.y - top_row;
        float8 sum = 0.0f, squares = 0.0f, sx = 0.0f, sy = 0.0f, xx = 0.0f, yy = 0.0f, xy = 0.0f, bx = 0.0f, by = 0.0f;
        for (int c = 0; c < WINDOW; c += 8) {
            global const uchar* frame = frame_image + top_row * frame_pitch + left_column + c;
            float8 left = load8(frame), right = load8(frame + 1);
            float8 above = mix(left, right, part_x), slope_above = right - left;
            for (int r = 0; r < WINDOW; ++r) {
                frame += frame_pitch;
                left = load8(frame), right = load8(frame + 1);
                const float8 below = mix(left, right, part_x), slope_below = right - left;
                const float8 apart = mix(above, below, part_y) - load8(window + r * pitch + c);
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

kernel void Knl_patch_inverse_search_bwd0_1(global const uchar* reference, global const uchar* frame, Patches level,
                                            global float2* moves, global float* costs) {
    const int row = get_global_id(0);
    if (row >= level.rows) return;
    for (int column = level.cols - 2; column >= 0; --column)
        spread(reference, frame, level, moves, costs, column, row, 1);
}

// One patch a work item.
kernel void Knl_settle(global const uchar* reference, global const uchar* frame, Patches level, global float2* moves) {
    const int column = get_global_id(0);
    const int row = get_global_id(1);
    if (column >= level.cols || row >= level.rows) return;
    const int patch = row * level.cols + column;
    moves[patch] = settle(moves[patch], reference, frame, level, column, row);
}

// The place in the frame where a window lies after a move.
Place place_window(global const uchar* frame, Patches level, Window window, float2 move) {
    const float2 at = clamp((float2)(window.x, window.y) + level.border + move, 0.0f, window.high);
    const float2 corner = floor(at);
    const Place place = {frame + (int)corner.y * level.frame.pitch + (int)corner.x, at - corner};
    return place;
}

// Noisy patches match noise about as well as the scene, so the camera's own motion takes them over wherever it costs
// little more. `camera` maps pixels of the reference: the rows of a 3 x 3 matrix whose last number is 1.
#define LITTLE_MORE 1.4f

kernel void Knl_follow_camera(global const uchar* reference, global const uchar* frame, Patches level,
                              global float2* moves, float8 camera) {
    const int column = get_global_id(0);
    const int row = get_global_id(1);
    if (column >= level.cols || row >= level.rows) return;
    const Shape size = level.reference;
    const float2 middle = (float2)(column, row) * level.stride + 0.5f * (level.size - 1);
    const float2 seen = (float2)(dot(camera.s01, middle) + camera.s2, dot(camera.s34, middle) + camera.s5) /
                        (dot(camera.s67, middle) + 1.0f);
    const float2 move = seen - middle;

    const Window window = window_around(level, column, row, WINDOW);
    global const uchar* patch = reference + window.y * size.pitch + window.x;
    const int at = row * level.cols + column;
    const Place own_place = place_window(frame, level, window, moves[at]);
    const Place place = place_window(frame, level, window, move);
    const float own = patch_cost(patch, size.pitch, own_place, level.frame.pitch, WINDOW);
    const float cost = patch_cost(patch, size.pitch, place, level.frame.pitch, WINDOW);
    // What has left the frame has no better place in it.
    const bool left = seen.x < 0.0f || seen.y < 0.0f || seen.x > size.cols - 1 || seen.y > size.rows - 1;
    if (left || cost <= LITTLE_MORE * own) moves[at] = move;
}
