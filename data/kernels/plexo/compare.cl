// How a frame differs from the reference.
#include "launch.h"
#include "samples.clh"

// How far beside an edge the flow may find it, squared, in pixels.
#define ASTRAY 0.05f

// Four samples around eight places.
typedef struct {
    float8 here, right, below, beyond;
} Corners;

float8 samples_at(global const short* image, int8 at) {
    return (float8)(image[at.s0], image[at.s1], image[at.s2], image[at.s3], image[at.s4], image[at.s5], image[at.s6],
                    image[at.s7]);
}

// Most places lie beside each other, as the columns do that they were found for.
Corners corners_at(global const short* image, int pitch, int8 left, int8 top, int8 column) {
    if (all(left - column == left.s0 - column.s0 && top == top.s0)) {
        global const short* row = image + top.s0 * pitch + left.s0;
        const Corners corners = {convert_float8(vload8(0, row)), convert_float8(vload8(0, row + 1)),
                                 convert_float8(vload8(0, row + pitch)), convert_float8(vload8(0, row + pitch + 1))};
        return corners;
    }
    const int8 at = top * pitch + left;
    const Corners corners = {samples_at(image, at), samples_at(image, at + 1), samples_at(image, at + pitch),
                             samples_at(image, at + pitch + 1)};
    return corners;
}

// The squared difference between the reference luminance and the frame's at the place where the flow found it. Beside
// edges that both show, it counts against what the flow's errors explain: one bright edge would outweigh all the noise
// around it, and nothing would be merged there.
kernel void Knl_warp_diff(global const short* restrict frame, global const short* restrict reference,
                          global const float* restrict flow, global const float* restrict noise,
                          global int* restrict difference, MergeShapes shapes) {
    const int cols = shapes.lum.cols, rows = shapes.lum.rows, pitch = shapes.lum.pitch;
    const int x = get_global_id(0) * 8;
    const int y = get_global_id(1);
    const int to = y * pitch + x;

    const float16 moves = vload16(0, flow + y * shapes.flow.pitch + 2 * x);
    const int8 column = x + (int8)(0, 1, 2, 3, 4, 5, 6, 7);
    const float8 from_x = convert_float8(column) + moves.even;
    const float8 from_y = y + moves.odd;
    const int8 left = clamp(convert_int8(from_x), 0, cols - 2);
    const int8 top = clamp(convert_int8(from_y), 0, rows - 2);
    const float8 part_x = from_x - convert_float8(left);
    const float8 part_y = from_y - convert_float8(top);
    const Corners found = corners_at(frame, pitch, left, top, column);
    const float8 across = found.right - found.here, down = found.below - found.here;
    const float8 upper = found.here + across * part_x;
    const float8 lower = found.below + (found.beyond - found.below) * part_x;

    const float8 own = convert_float8(vload8(0, reference + to));
    const float8 apart = upper + (lower - upper) * part_y - own;
    const float8 own_across = eight_samples(reference + y * pitch, x + 1, cols, 1) - own;
    const float8 own_down = convert_float8(vload8(0, reference + min(y + 1, rows - 1) * pitch + x)) - own;
    const float8 edge = fmin(across * across + down * down, own_across * own_across + own_down * own_down);
    const float8 expected = vload8(0, noise + to);
    const float8 squared = apart * apart * expected / (expected + ASTRAY * edge);
    // What lies outside the frame matches nothing.
    const int8 inside = part_x >= 0.0f && part_x <= 1.0f && part_y >= 0.0f && part_y <= 1.0f;
    vstore8(select((int8)(2047 * 2047), convert_int8(squared + 0.5f), inside), 0, difference + to);
}

// The weight of the colours' squares beside those of the luminance.
#define COLOUR_SHARE 0.0008f
#define COLOUR_ASTRAY 1.0f // as above, for whole cells
#define SPREAD 2           // cells from the middle of five to the others

// Adds the difference in colour, which alone tells blue trousers from a floor that is as bright. Colour is noisy but
// changes slowly, so it is summed over five cells before it is squared, and once for 2 x 2 cells.
kernel void Knl_warp_diff_colour(global const short* restrict frame, global const short* restrict reference,
                                 global const float* restrict flow, global const float* restrict noise,
                                 global int* restrict difference, MergeShapes shapes) {
    const int cols = shapes.lum.cols, rows = shapes.lum.rows, pitch = shapes.lum.pitch;
    const int yuv_pitch = shapes.yuv.pitch;
    const size_t column = get_global_id(0) * 2;
    const int x = column;
    const int y = get_global_id(1) * 2;

    global const float* move = flow + y * shapes.flow.pitch + 2 * column;
    const int left = clamp((int)(x + move[0] + 0.5f), 0, cols - 1);
    const int top = clamp((int)(y + move[1] + 0.5f), 0, rows - 1);
    const bool room =
        min(min(x, y), min(left, top)) >= SPREAD && max(x, left) < cols - SPREAD && max(y, top) < rows - SPREAD;
    const int step = room ? SPREAD : 0;
    global const short* found = frame + 2 * top * yuv_pitch + 6 * left + 1;
    global const short* own = reference + 2 * y * yuv_pitch + 6 * column + 1;
    const int further = 2 * step * yuv_pitch;
    const int2 found_middle = convert_int2(vload2(0, found)), own_middle = convert_int2(vload2(0, own));
    int2 apart = found_middle - own_middle;
    int2 found_least = found_middle, found_most = found_middle, own_least = own_middle, own_most = own_middle;
#pragma unroll
    for (int corner = 0; corner < 4; ++corner) {
        const int right = (corner & 1) * 2 - 1, down = (corner & 2) - 1;
        const int from = down * further + right * 6 * step;
        const int2 found_corner = convert_int2(vload2(0, found + from)),
                   own_corner = convert_int2(vload2(0, own + from));
        apart += found_corner - own_corner;
        found_least = min(found_least, found_corner), found_most = max(found_most, found_corner);
        own_least = min(own_least, own_corner), own_most = max(own_most, own_corner);
    }
    const float2 edge = convert_float2(min(found_most - found_least, own_most - own_least));
    const float2 colour = convert_float2(apart);
    const float expected = noise[y * pitch + column];
    const float squares =
        COLOUR_SHARE * dot(colour, colour) * expected / (expected + COLOUR_ASTRAY * COLOUR_SHARE * dot(edge, edge));
    global int* above = difference + y * pitch + column;
    global int* below = y + 1 < rows ? above + pitch : above;
    const int upper0 = above[0], upper1 = above[1], lower0 = below[0], lower1 = below[1];
    above[0] = min(upper0 + squares, 2047.0f * 2047.0f);
    above[1] = min(upper1 + squares, 2047.0f * 2047.0f);
    below[0] = min(lower0 + squares, 2047.0f * 2047.0f);
    below[1] = min(lower1 + squares, 2047.0f * 2047.0f);
}
