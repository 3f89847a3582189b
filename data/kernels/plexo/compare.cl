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

// U and V of four pixels.
int8 colours_at(global const short* yuv, int4 at) {
    global const short* uv = yuv + 1;
    return convert_int8(
        (short8)(vload2(0, uv + at.s0), vload2(0, uv + at.s1), vload2(0, uv + at.s2), vload2(0, uv + at.s3)));
}

// The same summed over five cells, and how much they differ.
typedef struct {
    int8 sum, range;
} Colours;

Colours colours_around(global const short* yuv, int4 at, int4 across, int4 down) {
    const int8 middle = colours_at(yuv, at);
    const int8 corners[4] = {colours_at(yuv, at - down - across), colours_at(yuv, at - down + across),
                             colours_at(yuv, at + down - across), colours_at(yuv, at + down + across)};
    const int8 least = min(min(min(corners[0], corners[1]), min(corners[2], corners[3])), middle);
    const int8 most = max(max(max(corners[0], corners[1]), max(corners[2], corners[3])), middle);
    const Colours colours = {middle + corners[0] + corners[1] + corners[2] + corners[3], most - least};
    return colours;
}

// Adds a square to two pixels each.
void add_squares(global int* difference, float4 squares) {
    const float8 sum = convert_float8(vload8(0, difference)) + squares.s00112233;
    vstore8(convert_int8(fmin(sum, 2047.0f * 2047.0f)), 0, difference);
}

// Adds the difference in colour, which alone tells blue trousers from a floor that is as bright. Colour is noisy but
// changes slowly, so it is summed over five cells before it is squared, and once for 2 x 2 cells. A work item does so
// four times.
kernel void Knl_warp_diff_colour(global const short* restrict frame, global const short* restrict reference,
                                 global const float* restrict flow, global const float* restrict noise,
                                 global int* restrict difference, MergeShapes shapes) {
    const int cols = shapes.lum.cols, rows = shapes.lum.rows, pitch = shapes.lum.pitch;
    const int yuv_pitch = shapes.yuv.pitch, cells_pitch = shapes.cells.pitch;
    const int first = get_global_id(0) * 8;
    const int4 x = first + (int4)(0, 2, 4, 6);
    const int y = get_global_id(1) * 2;

    const float16 moves = vload16(0, flow + y * shapes.flow.pitch + 2 * first);
    const int4 left = clamp(convert_int4(convert_float4(x) + moves.s048c + 0.5f), 0, cols - 1);
    const int4 top = clamp(convert_int4(y + moves.s159d + 0.5f), 0, rows - 1);
    const int4 room =
        min(min(x, y), min(left, top)) >= SPREAD && max(x, left) < cols - SPREAD && max(y, top) < rows - SPREAD;
    const int4 step = select((int4)0, SPREAD, room);
    const Colours found = colours_around(frame, 2 * yuv_pitch * top + 6 * left, 6 * step, 2 * yuv_pitch * step);
    const Colours own = colours_around(reference, cells_pitch * y + 3 * x, 3 * step, cells_pitch * step);

    const float8 colour = convert_float8(found.sum - own.sum);
    const float8 edge = convert_float8(min(found.range, own.range));
    const float4 expected = vload8(0, noise + y * pitch + first).even;
    const float4 squares = COLOUR_SHARE * (colour.even * colour.even + colour.odd * colour.odd) * expected /
                           (expected + COLOUR_ASTRAY * COLOUR_SHARE * (edge.even * edge.even + edge.odd * edge.odd));
    add_squares(difference + y * pitch + first, squares);
    if (y + 1 < rows) add_squares(difference + (y + 1) * pitch + first, squares);
}
