// Copies, borders, gradients and changes of size. Rows are padded to four elements, so that whole vectors fit.

#include "vectors.clh"

kernel void Knl_CopyDataUchar(global const uchar* pSrc, int src_width, int src_height, int src_pitch,
                              global uchar* pDst, int dst_width, int dst_height, int dst_pitch) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x >= min(src_width, dst_width) || y >= min(src_height, dst_height)) return;
    vstore4(vload4(0, pSrc + y * src_pitch + x), 0, pDst + y * dst_pitch + x);
}

kernel void Knl_CopyDataFloat(global const float* pSrc, int src_width, int src_height, int src_pitch,
                              global float* pDst, int dst_width, int dst_height, int dst_pitch) {
    const int x = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (x >= min(src_width, dst_width) || y >= min(src_height, dst_height)) return;
    vstore4(vload4(0, pSrc + y * src_pitch + x), 0, pDst + y * dst_pitch + x);
}

kernel void Knl_SetZero(global float* pSrc, int src_width, int src_pitch) {
    const int x = get_global_id(0) * 4;
    if (x < src_width) vstore4((float4)0.0f, 0, pSrc + get_global_id(1) * src_pitch + x);
}

// Frames the source with `border` copies of its outermost pixels.
kernel void Knl_CopyMakeBorder(global const uchar* pSrc, int src_width, int src_height, int src_pitch,
                               global uchar* pDst, int dst_width, int dst_height, int dst_pitch, int border) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= dst_width || y >= dst_height) return;
    const int from_x = clamp(x - border, 0, src_width - 1);
    const int from_y = clamp(y - border, 0, src_height - 1);
    pDst[y * dst_pitch + x] = pSrc[from_y * src_pitch + from_x];
}

// 3 x 3 Sobel in both directions; the border is mirrored without its outermost pixel.
kernel void Knl_spatialGradient(global const uchar* src, int src_step, int src_width, int src_height, global short* dx,
                                int dx_step, global short* dy, int dy_step) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= src_width || y >= src_height) return;
    const int left = x > 0 ? x - 1 : 1;
    const int right = x < src_width - 1 ? x + 1 : src_width - 2;
    global const uchar* above = src + (y > 0 ? y - 1 : 1) * src_step;
    global const uchar* here = src + y * src_step;
    global const uchar* below = src + (y < src_height - 1 ? y + 1 : src_height - 2) * src_step;
    const int falling = below[right] - above[left];
    const int rising = above[right] - below[left];
    dx[y * dx_step + x] = falling + rising + 2 * (here[right] - here[left]);
    dy[y * dy_step + x] = falling - rising + 2 * (below[x] - above[x]);
}

// Every pixel is the mean of the source area that it covers. The tables list, first for all columns and then for all
// rows, the covered source indices and their shares: ofs_tab says where the list of each column or row begins.
kernel void Knl_ResizeAREA(global const uchar* src, int src_step, int src_offset, int src_rows, int src_cols,
                           global uchar* dst, int dst_step, int dst_offset, int dst_rows, int dst_cols, float ifx,
                           float ify, global const int* ofs_tab, global const int* map_tab,
                           global const float* alpha_tab) {
    const size_t x = get_global_id(0); // as size_t, compilers see that neighbours lie beside each other
    const int y = get_global_id(1);
    if (x >= dst_cols || y >= dst_rows) return;

    if (ifx == 2.0f && ify == 2.0f) { // as between most levels of a pyramid
        global const uchar* above = src + src_offset + 2 * y * src_step + 2 * x;
        global const uchar* below = above + src_step;
        dst[dst_offset + y * dst_step + x] = (above[0] + above[1] + below[0] + below[1] + 2) >> 2;
        return;
    }

    global const int* row_ofs = ofs_tab + dst_cols + 1;
    global const int* row_map = map_tab + 2 * src_cols;
    global const float* row_alpha = alpha_tab + 2 * src_cols;
    float sum = 0.0f;
    for (int r = row_ofs[y]; r < row_ofs[y + 1]; ++r) {
        global const uchar* row = src + src_offset + row_map[r] * src_step;
        float row_sum = 0.0f;
        for (int c = ofs_tab[x]; c < ofs_tab[x + 1]; ++c) row_sum += row[map_tab[c]] * alpha_tab[c];
        sum += row_sum * row_alpha[r];
    }
    dst[dst_offset + y * dst_step + x] = fmin(sum, 255.0f) + 0.5f;
}

// Bilinear, for fields of two floats; steps are in bytes. Writes every `stride`th point from `first` on, in both
// directions, of a field to which the source has the ratio (ifx, ify).
kernel void Knl_ResizeLN(global const uchar* srcptr, int src_step, int src_rows, int src_cols, global uchar* dstptr,
                         int dst_step, int dst_rows, int dst_cols, int first, int stride, float ifx, float ify,
                         float scale) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= dst_cols || y >= dst_rows) return;

    const float from_x = clamp((x * stride + first + 0.5f) * ifx - 0.5f, 0.0f, src_cols - 1.0f);
    const float from_y = clamp((y * stride + first + 0.5f) * ify - 0.5f, 0.0f, src_rows - 1.0f);
    const int left = from_x, top = from_y;
    const int right = min(left + 1, src_cols - 1), bottom = min(top + 1, src_rows - 1);
    global const float2* above = (global const float2*)(srcptr + top * src_step);
    global const float2* below = (global const float2*)(srcptr + bottom * src_step);
    const float2 upper = mix(above[left], above[right], from_x - left);
    const float2 lower = mix(below[left], below[right], from_x - left);
    ((global float2*)(dstptr + y * dst_step))[x] = mix(upper, lower, from_y - top) * scale;
}

// Eight points of a row of a field of two floats from `x` on, its outermost points repeated.
float16 field_row(global const float* row, int x, int width) {
    if (x >= 0 && x + 8 <= width) return vload16(0, row + 2 * x);
    float2 points[8];
    for (int i = 0; i < 8; ++i) points[i] = vload2(clamp(x + i, 0, width - 1), row);
    return (float16)(points[0], points[1], points[2], points[3], points[4], points[5], points[6], points[7]);
}

// Of the points x - 2 to x + 5: the means at the four points that lie around x and x + 1 in a field twice as fine.
float8 finer_means(float16 p) {
    const float4 before = p.s0123, left = p.s2345, here = p.s4567, right = p.s6789, after = p.s89ab;
    const float4 first = 0.25f * before + 1.75f * left + 2.0f * here + right;
    const float4 second = left + 2.0f * here + 1.75f * right + 0.25f * after;
    return (float8)(first.lo, second.lo, first.hi, second.hi);
}

// Makes a field of two floats twice as fine, bilinear, and takes the mean of 5 x 5 points there: in each direction that
// comes to the same weights of four points. Four points of two rows a work item. Widths count floats.
kernel void Knl_BoxC2(global const float* pSrc, int src_width, int src_height, int src_pitch, global float* pDst,
                      int dst_width, int dst_height, int dst_pitch, float scale) {
    const int x = get_global_id(0) * 2;
    const int y = get_global_id(1);
    if (4 * x >= dst_width || 2 * y >= dst_height) return;

    float16 rows[5];
    for (int i = 0; i < 5; ++i)
        rows[i] = field_row(pSrc + clamp(y + i - 2, 0, src_height - 1) * src_pitch, x - 2, src_width / 2);
    const float16 upper = 0.25f * rows[0] + 1.75f * rows[1] + 2.0f * rows[2] + rows[3];
    const float16 lower = rows[1] + 2.0f * rows[2] + 1.75f * rows[3] + 0.25f * rows[4];
    global float* out = pDst + 2 * y * dst_pitch + 4 * x;
    vstore8(finer_means(upper) * (scale / 25.0f), 0, out); // rows end with room for four points
    if (2 * y + 1 < dst_height) vstore8(finer_means(lower) * (scale / 25.0f), 0, out + dst_pitch);
}
