// What the measure of blur looks at, and the reference as blurred as a frame.
#include "vectors.clh"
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
    const float2 from = clamp((float2)(x, y) + move, 0.0f, (float2)(shape.cols - 2, shape.rows - 2));
    const int2 corner = convert_int2(from);
    const float2 part = from - convert_float2(corner);
    global const short* at = lum + corner.y * shape.pitch + corner.x;
    global const short* below = at + shape.pitch;
    out[row * out_shape.pitch + column] =
        mix(mix((float)at[0], (float)at[1], part.x), mix((float)below[0], (float)below[1], part.x), part.y);
}

// The reference's luminance as the hand would have blurred it. The way is as long as the frame's.
kernel void Knl_blur(global const short* restrict lum, global short* restrict blurred, Shape shape, HandWay way) {
    const int cols = shape.cols, rows = shape.rows, pitch = shape.pitch;
    const size_t column = get_global_id(0);
    const int x = column;
    const int y = get_global_id(1);
    const int reach = way_reach(way);
    float sum = 0.0f;
    for (int i = -reach; i <= reach; ++i) {
        const float2 at = way_at(way, i);
        const int2 whole = convert_int2(floor(at));
        const float2 part = at - convert_float2(whole); // one of them is 0
        const int left = clamp(x + whole.x, 0, cols - 1), top = clamp(y + whole.y, 0, rows - 1);
        const int right = min(left + (part.x > 0.0f), cols - 1), bottom = min(top + (part.y > 0.0f), rows - 1);
        sum += way_share(way, i) *
               mix((float)lum[top * pitch + left], (float)lum[bottom * pitch + right], part.x + part.y);
    }
    blurred[y * pitch + column] = sum + 0.5f;
}
