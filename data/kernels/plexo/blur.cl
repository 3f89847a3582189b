// What the measure of blur looks at, and the reference as blurred as a frame.
#include "number.clh"
#include "samples.clh"
#include "way.clh"

// Cuts pieces out of a luminance image; `corners` are those of the pieces without their margin.
kernel void Knl_cut_pieces(global const short* lum, Shape shape, global const float* flow, Shape flow_shape,
                           global const int* corners, Pieces pieces, global float* out, Shape out_shape) {
    const int column = get_global_id(0);
    const int row = get_global_id(1);
    const int side = pieces.side + 2 * pieces.margin;
    const int piece = row / side;
    const int x = corners[2 * piece] - pieces.margin + column;
    const int y = corners[2 * piece + 1] - pieces.margin + row % side;
    const float2 move = pieces.moved ? vload2(x, flow + y * flow_shape.pitch) : 0.0f;
    const float2 from = clamp((float2)(x, y) + move, (float2)0.0f, (float2)(shape.cols - 2, shape.rows - 2));
    const int2 corner = convert_int2(from);
    const float2 part = from - convert_float2(corner);
    global const short* at = lum + corner.y * shape.pitch + corner.x;
    global const short* below = at + shape.pitch;
    out[row * out_shape.pitch + column] =
        mix(mix((float)at[0], (float)at[1], part.x), mix((float)below[0], (float)below[1], part.x), part.y);
}

// Eight samples as the hand would have blurred them.
float8 blurred_samples(global const short* image, Shape shape, int values, HandWay way, int x, int y) {
    const int reach = way_reach(way);
    float8 sum = 0.0f;
    for (int i = -reach; i <= reach; ++i) {
        const float2 at = way_at(way, i);
        const int2 whole = convert_int2(floor(at));
        const float2 part = at - convert_float2(whole); // one of them is 0
        const int top = clamp(y + whole.y, 0, shape.rows - 1), bottom = min(top + (part.y > 0.0f), shape.rows - 1);
        const int left = x + values * whole.x, right = left + (part.x > 0.0f ? values : 0);
        const float8 one = eight_samples(image + top * shape.pitch, left, shape.cols, values);
        const float8 other = eight_samples(image + bottom * shape.pitch, right, shape.cols, values);
        sum += way_share(way, i) * (one + (other - one) * (part.x + part.y));
    }
    return sum;
}

// Brings the cells of a frame into the mean of `count` frames, blurred once more as they are already.
kernel void Knl_keep(global const short* restrict cells, global short* restrict mean, Shape shape, HandWay way,
                     int count) {
    const int x = 8 * get_global_id(0), y = get_global_id(1);
    global short* at = mean + y * shape.pitch + x;
    const float8 before = convert_float8(vload8(0, at));
    vstore8(nearest8(before + (blurred_samples(cells, shape, 4, way, x, y) - before) / count), 0, at);
}

// The reference's luminance as the hand would have blurred it. The way is as long as the frame's.
kernel void Knl_blur(global const short* restrict lum, global short* restrict blurred, Shape shape, HandWay way) {
    const int x = 8 * get_global_id(0), y = get_global_id(1);
    const float8 samples = blurred_samples(lum, shape, 1, way, x, y);
    vstore8(convert_short8(samples + 0.5f), 0, blurred + y * shape.pitch + x);
}
