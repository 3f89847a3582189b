// Borders, gradients and changes of size. Rows are padded to four elements, so that whole vectors fit.
#include "launch.h"
#include "vectors.clh"

kernel void Knl_CopyDataUchar(global const uchar* from, Shape from_shape, global uchar* to, Shape to_shape) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x >= min(from_shape.cols, to_shape.cols) || y >= min(from_shape.rows, to_shape.rows)) return;
    for (int i = 0; i < 4; ++i) to[y * to_shape.pitch + x + i] = from[y * from_shape.pitch + x + i];
}

kernel void Knl_CopyDataFloat(global const float* from, Shape from_shape, global float* to, Shape to_shape) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x >= min(from_shape.cols, to_shape.cols) || y >= min(from_shape.rows, to_shape.rows)) return;
    for (int i = 0; i < 4; ++i) to[y * to_shape.pitch + x + i] = from[y * from_shape.pitch + x + i];
}

kernel void Knl_SetZero(global float* image, Shape shape) {
    const int x = get_global_id(0) * 4;
    if (x < shape.cols) vstore4((float4)0.0f, 0, image + get_global_id(1) * shape.pitch + x);
}

// Frames the source with `border` copies of its outermost pixels.
kernel void Knl_CopyMakeBorder(global const uchar* from, Shape from_shape, global uchar* to, Shape to_shape,
                               int border) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= to_shape.cols || y >= to_shape.rows) return;
    const int from_x = clamp(x - border, 0, from_shape.cols - 1);
    const int from_y = clamp(y - border, 0, from_shape.rows - 1);
    to[y * to_shape.pitch + x] = from[from_y * from_shape.pitch + from_x];
}

// 3 x 3 Sobel in both directions; the border is mirrored without its outermost pixel.
kernel void Knl_spatialGradient(global const uchar* image, global short* dx, global short* dy, Shape shape) {
    const int cols = shape.cols, rows = shape.rows, pitch = shape.pitch;
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= cols || y >= rows) return;
    const int left = x > 0 ? x - 1 : 1;
    const int right = x < cols - 1 ? x + 1 : cols - 2;
    global const uchar* above = image + (y > 0 ? y - 1 : 1) * pitch;
    global const uchar* here = image + y * pitch;
    global const uchar* below = image + (y < rows - 1 ? y + 1 : rows - 2) * pitch;
    const int falling = below[right] - above[left];
    const int rising = above[right] - below[left];
    dx[y * pitch + x] = falling + rising + 2 * (here[right] - here[left]);
    dy[y * pitch + x] = falling - rising + 2 * (below[x] - above[x]);
}

// Every pixel is the mean of the source area that it covers. The tables list, first for all columns and then for all
// rows, the covered source indices and their shares: `offsets` says where the list of each column or row begins.
kernel void Knl_ResizeAREA(global const uchar* from, Shape from_shape, global uchar* to, Shape to_shape, Ratio ratio,
                           global const int* offsets, global const int* indices, global const float* shares) {
    const size_t x = get_global_id(0); // as size_t, compilers see that neighbours lie beside each other
    const int y = get_global_id(1);
    if (x >= to_shape.cols || y >= to_shape.rows) return;

    if (ratio.x == 2.0f && ratio.y == 2.0f) { // as between most levels of a pyramid
        global const uchar* above = from + 2 * y * from_shape.pitch + 2 * x;
        global const uchar* below = above + from_shape.pitch;
        to[y * to_shape.pitch + x] = (above[0] + above[1] + below[0] + below[1] + 2) >> 2;
        return;
    }

    global const int* row_offsets = offsets + to_shape.cols + 1;
    global const int* row_indices = indices + 2 * from_shape.cols;
    global const float* row_shares = shares + 2 * from_shape.cols;
    float sum = 0.0f;
    for (int r = row_offsets[y]; r < row_offsets[y + 1]; ++r) {
        global const uchar* row = from + row_indices[r] * from_shape.pitch;
        float row_sum = 0.0f;
        for (int c = offsets[x]; c < offsets[x + 1]; ++c) row_sum += row[indices[c]] * shares[c];
        sum += row_sum * row_shares[r];
    }
    to[y * to_shape.pitch + x] = fmin(sum, 255.0f) + 0.5f;
}

// Bilinear, for fields of two floats. Writes some points of a field to which the source has the ratio.
kernel void Knl_ResizeLN(global const float* from, Shape from_shape, global float* to, Shape to_shape, Points points,
                         Ratio ratio, float scale) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= to_shape.cols || y >= to_shape.rows) return;

    const float from_x =
        clamp((x * points.stride + points.first + 0.5f) * ratio.x - 0.5f, 0.0f, from_shape.cols - 1.0f);
    const float from_y =
        clamp((y * points.stride + points.first + 0.5f) * ratio.y - 0.5f, 0.0f, from_shape.rows - 1.0f);
    const int left = from_x, top = from_y;
    const int right = min(left + 1, from_shape.cols - 1), bottom = min(top + 1, from_shape.rows - 1);
    global const float2* above = (global const float2*)(from + top * from_shape.pitch);
    global const float2* below = (global const float2*)(from + bottom * from_shape.pitch);
    const float2 upper = mix(above[left], above[right], from_x - left);
    const float2 lower = mix(below[left], below[right], from_x - left);
    ((global float2*)(to + y * to_shape.pitch))[x] = mix(upper, lower, from_y - top) * scale;
}

// Eight points of a row of a field of two floats from `x` on, its outermost points repeated.
float16 field_row(global const float* row, int x, int width) {
    if (x >= 0 && x + 8 <= width) return vload16(0, row + 2 * x);
    float2 points[8];
    for (int i = 0; i < 8; ++i) points[i] = vload2(clamp(x + i, 0, width - 1), row);
    return (float16)(points[0], points[1], points[2], points[3], points[4], points[5], points[6], points[7]);
}

// The means at the two points that lie around each of two in a field twice as fine, in the order of the field. The
// others are those before and behind them.
float8 finer_means(float4 before, float4 left, float4 here, float4 right, float4 after) {
    const float4 first = 0.25f * before + 1.75f * left + 2.0f * here + right;
    const float4 second = left + 2.0f * here + 1.75f * right + 0.25f * after;
    return (float8)(first.lo, second.lo, first.hi, second.hi);
}

// The same around the four in the middle of eight.
float16 finer_row(float16 p) {
    return (float16)(finer_means(p.s0123, p.s2345, p.s4567, p.s6789, p.s89ab),
                     finer_means(p.s4567, p.s6789, p.s89ab, p.sabcd, p.scdef));
}

// Makes a field of two floats twice as fine, bilinear, and takes the mean of 5 x 5 points there: in each direction that
// comes to the same weights of four points. Eight points of two rows a work item.
kernel void Knl_BoxC2(global const float* from, Shape from_shape, global float* to, Shape to_shape, float scale) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (2 * x >= to_shape.cols || 2 * y >= to_shape.rows) return;

    float16 rows[5];
    for (int i = 0; i < 5; ++i)
        rows[i] = field_row(from + clamp(y + i - 2, 0, from_shape.rows - 1) * from_shape.pitch, x - 2, from_shape.cols);
    const float16 upper = 0.25f * rows[0] + 1.75f * rows[1] + 2.0f * rows[2] + rows[3];
    const float16 lower = rows[1] + 2.0f * rows[2] + 1.75f * rows[3] + 0.25f * rows[4];
    global float* out = to + 2 * y * to_shape.pitch + 4 * x;
    vstore16(finer_row(upper) * (scale / 25.0f), 0, out); // rows end with room for eight points
    if (2 * y + 1 < to_shape.rows) vstore16(finer_row(lower) * (scale / 25.0f), 0, out + to_shape.pitch);
}
