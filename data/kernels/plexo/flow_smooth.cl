// What small patches see is mostly noise at night, but what lies side by side moves nearly alike, also in the wind. So
// patches settle together: each where its own surroundings fit best, as surely as they tell, and near its neighbours.
#include "patch.clh"

#define WINDOW 16            // pixels of the finest level around the middle of a patch
#define NOISE_OF_SLOPE 0.25f // of the squared difference between the frames: what noise adds to a slope's square
#define LEAST_NOISE 0.1f     // rounding alone

// Looks around each patch of the `finest` level where it is now, in a `level` whose pixels are `shrunk` times as large.
// The slopes are the reference's: the noise of the frame would tie them to the differences.
kernel void Knl_look_around(global const uchar* reference, global const uchar* frame, Patches level, Patches finest,
                            int shrunk, global const float2* moves, global Pull* pulls) {
    const int column = get_global_id(0), row = get_global_id(1);
    if (column >= finest.cols || row >= finest.rows) return;
    const int patch = row * finest.cols + column;
    const int size = WINDOW / shrunk, pitch = level.reference.pitch;
    const float2 middle = ((float2)(column, row) * finest.stride + 0.5f * finest.size) / shrunk;
    const int x = clamp((int)(middle.x - 0.5f * size + 0.5f), 1, level.reference.cols - size - 1);
    const int y = clamp((int)(middle.y - 0.5f * size + 0.5f), 1, level.reference.rows - size - 1);
    const float2 move = moves[patch] / shrunk;
    const Place place = place_square(frame, level, x, y, size, move);

    float8 sum = 0.0f, squares = 0.0f, sx = 0.0f, sy = 0.0f, xx = 0.0f, yy = 0.0f, xy = 0.0f, bx = 0.0f, by = 0.0f;
    for (int c = 0; c < size; c += 8) {
        global const uchar* there = place.corner + c;
        global const uchar* here = reference + y * pitch + x + c;
        float8 above = mix(load8(there), load8(there + 1), place.part.x);
        float8 last = load8(here - pitch), own = load8(here);
        for (int r = 0; r < size; ++r, here += pitch) {
            there += level.frame.pitch;
            const float8 below = mix(load8(there), load8(there + 1), place.part.x), next = load8(here + pitch);
            const float8 apart = mix(above, below, place.part.y) - own;
            const float8 dx = load8(here + 1) - load8(here - 1), dy = next - last; // twice the slopes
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
            last = own;
            own = next;
        }
    }
    const float count = size * size;
    const float mean = sum8(sum) / count, mx = 0.5f * sum8(sx), my = 0.5f * sum8(sy);
    const float noise = sum8(squares) / count - mean * mean + LEAST_NOISE;
    const float across = 0.25f * sum8(xx) - mx * mx / count, down = 0.25f * sum8(yy) - my * my / count;
    // A little less, so that an edge says something of both directions whatever rounding does.
    const float askew = 0.999f * (0.25f * sum8(xy) - mx * my / count);
    const float scene = clamp(1.0f - 2.0f * NOISE_OF_SLOPE * noise * count / (across + down + 1e-3f), 0.05f, 1.0f);
    // Windows overlap: each pixel counts once.
    const float stride = (float)finest.stride / shrunk, each = stride * stride / (count * noise);
    const float steep = scene * each / (shrunk * shrunk);
    const float2 start = moves[patch];
    const Pull pull = {
        steep * across,
        steep * askew,
        steep * down,
        steep * (across * start.x + askew * start.y) - each / shrunk * (0.5f * sum8(bx) - mx * mean),
        steep * (askew * start.x + down * start.y) - each / shrunk * (0.5f * sum8(by) - my * mean),
    };
    pulls[patch] = pull;
}

#define ALIKE 3.0f  // how closely neighbours hold together
#define APART 0.02f // at least, of that, where something passes before something else

// One step towards the moves that all agree on. Neighbours lie `away` patches off.
kernel void Knl_agree(global const Pull* pulls, global const float2* before, global float2* moves, Patches finest,
                      int away) {
    const int column = get_global_id(0), row = get_global_id(1);
    if (column >= finest.cols || row >= finest.rows) return;
    const int patch = row * finest.cols + column;
    const Pull own = pulls[patch];
    const float2 start = before[patch];
    float held = 0.0f;
    float2 target = {own.x, own.y};
    for (int side = 0; side < 4; ++side) {
        const int step = side % 2 == 0 ? away : -away;
        const int x = column + (side < 2 ? step : 0), y = row + (side < 2 ? 0 : step);
        if (x < 0 || y < 0 || x >= finest.cols || y >= finest.rows) continue;
        const float2 other = before[y * finest.cols + x], apart = other - start;
        const float hold = ALIKE / (away * away) * fmax(1.0f / (1.0f + dot(apart, apart)), APART);
        held += hold;
        target += hold * other;
    }
    const float xx = own.xx + held, yy = own.yy + held;
    moves[patch] =
        (float2)(yy * target.x - own.xy * target.y, xx * target.y - own.xy * target.x) / (xx * yy - own.xy * own.xy);
}

// The camera's own motion at a patch. `camera` maps pixels of the reference: the rows of a 3 x 3 matrix whose last
// number is 1.
float2 camera_move(float8 camera, Patches level, int column, int row) {
    const float2 middle = (float2)(column, row) * level.stride + 0.5f * (level.size - 1);
    const float2 seen = (float2)(dot(camera.s01, middle) + camera.s2, dot(camera.s34, middle) + camera.s5) /
                        (dot(camera.s67, middle) + 1.0f);
    return seen - middle;
}

#define JUDGED 16 // pixels around a patch

// The squares that a move leaves around a patch. Between pixels the frame has less noise, which is no better match.
float squares_left(global const uchar* reference, global const uchar* frame, Patches level, int column, int row,
                   int size, float2 move) {
    const int reach = (size - level.size) / 2;
    const int x = clamp(column * level.stride - reach, 0, level.reference.cols - size);
    const int y = clamp(row * level.stride - reach, 0, level.reference.rows - size);
    const Place place = place_square(frame, level, x, y, size, move);
    const float2 rest = 1.0f - place.part, noise = rest * rest + place.part * place.part;
    const float squares =
        patch_sums(reference + y * level.reference.pitch + x, level.reference.pitch, place, level.frame.pitch, size).y;
    return squares / (1.0f + noise.x * noise.y);
}

#define STILL -1e6f      // for a gain
#define FAR_BETTER 1.35f // times fewer squares

// How much better the patches' own moves fit than the camera's, in units of the noise. Beside something that passes,
// its bright edges would take others along: what a patch itself shows comes first.
kernel void Knl_judge_moves(global const uchar* reference, global const uchar* frame, Patches level,
                            global const float2* moves, float8 camera, global float* gains) {
    const int column = get_global_id(0), row = get_global_id(1);
    if (column >= level.cols || row >= level.rows) return;
    const int patch = row * level.cols + column, size = level.size;
    const float2 move = moves[patch], by_camera = camera_move(camera, level, column, row);
    const float own = squares_left(reference, frame, level, column, row, size, move);
    const float others = squares_left(reference, frame, level, column, row, size, by_camera);
    if (own > FAR_BETTER * (others + LEAST_NOISE * size * size)) {
        gains[patch] = STILL;
        return;
    }
    const float own_around = squares_left(reference, frame, level, column, row, JUDGED, move);
    const float others_around = squares_left(reference, frame, level, column, row, JUDGED, by_camera);
    gains[patch] = (others_around - own_around) / (own_around / (JUDGED * JUDGED) + LEAST_NOISE);
}

#define FITTED 5.0f // the gain that noise alone brings on average: patches settled where it matches
#define CHANCE 8.0f // what it may bring beyond that; counts half
#define AROUND 3    // patches on each side that tell, too

// Where the patches' own moves gain no more than noise may bring, nothing moves but the camera.
kernel void Knl_follow_camera(global const float* gains, Patches level, float8 camera, global float2* moves) {
    const int column = get_global_id(0), row = get_global_id(1);
    if (column >= level.cols || row >= level.rows) return;
    const int patch = row * level.cols + column;
    const float own = gains[patch];
    // What moves close by tells little of what stands still.
    const float most = fmax(own, 4.5f * CHANCE);
    float sum = 0.0f, count = 0.0f;
    for (int y = max(row - AROUND, 0); y <= min(row + AROUND, level.rows - 1); ++y)
        for (int x = max(column - AROUND, 0); x <= min(column + AROUND, level.cols - 1); ++x) {
            sum += clamp(gains[y * level.cols + x], -most, most);
            count += 1.0f;
        }
    const float gain = own == STILL ? 0.0f : fmax((sum / count - FITTED) / CHANCE, 0.0f), sure = gain * gain * gain;
    const float2 move = camera_move(camera, level, column, row);
    moves[patch] = move + sure / (1.0f + sure) * (moves[patch] - move);
}
