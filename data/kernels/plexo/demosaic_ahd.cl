// Adaptive homogeneity-directed demosaicing: the frame is interpolated along the rows and along the columns, and each
// pixel takes the direction in which its neighbourhood is more even to the eye. Plane sets and maps end in 0 for the
// horizontal direction and in 1 for the vertical one.
#include "bayer.clh"
#include "number.clh"

// Spreads the samples over both sets of colour planes, two columns a work item. Each plane gets the cell's own sample
// of its colour at every position; away from the border the next stages replace the copies.
kernel void Knl_Merge2(global const short* pSrc, global short* pBval0, global short* pGval0, global short* pRval0,
                       global short* pBval1, global short* pGval1, global short* pRval1, int width, int height,
                       int row_pitch, int pat) {
    const int x = get_global_id(0) * 2;
    const int y = get_global_id(1);
    if (x + 1 >= width || y >= height) return;

    global const short* row = pSrc + y * width + x;
    global const short* cell = pSrc + (y & ~1) * width + x;
    const short green = row[colour_at(pat, y, 0) == 1 ? 0 : 1];
    short blue = 0, red = 0;
    for (int position = 0; position < 4; ++position) {
        const short sample = cell[(position >> 1) * width + (position & 1)];
        const int colour = colour_at(pat, position >> 1, position);
        if (colour == 0) blue = sample;
        if (colour == 2) red = sample;
    }
    const int at = y * row_pitch + x;
    vstore2((short2)blue, 0, pBval0 + at);
    vstore2((short2)blue, 0, pBval1 + at);
    vstore2((short2)green, 0, pGval0 + at);
    vstore2((short2)green, 0, pGval1 + at);
    vstore2((short2)red, 0, pRval0 + at);
    vstore2((short2)red, 0, pRval1 + at);
}

// Green between two green samples, corrected by how the other colour bends there.
short between(int before2, int before, int centre, int after, int after2) {
    const int guess = ((before + centre + after) * 2 - before2 - after2) >> 2;
    return clamp(guess, min(before, after), max(before, after));
}

// Green at the red and blue positions, along the row into pSrcG and along the column into pSrcG2.
kernel void Knl_InterGG2(global const short* pSrcB, global short* pSrcG, global const short* pSrcR,
                         global short* pSrcG2, int src_width, int src_pitch, int hstart, int wstart, int pat) {
    const int y = get_global_id(1) + hstart;
    const int x = get_global_id(0) * 2 + wstart + (colour_at(pat, y, wstart) & 1);
    if (x + 2 >= src_width) return;

    const int at = y * src_pitch + x;
    global const short* own = (colour_at(pat, y, x) == 0 ? pSrcB : pSrcR) + at;
    global const short* green = pSrcG + at;
    const int up = -src_pitch, down = src_pitch;
    pSrcG2[at] = between(own[2 * up], green[up], own[0], green[down], own[2 * down]);
    pSrcG[at] = between(own[-2], green[-1], own[0], green[1], own[2]);
}

// Fills one colour plane from its own samples, which lie at (column, row) of each cell, and the finished green of the
// same direction. A work item fills the three empty positions of one cell.
void fill_colour(global short* plane, global const short* G, int width, int height, int pitch, int hstart, int wstart,
                 int column, int row, int lo, int hi) {
    const int cell_x = get_global_id(0) * 2 + wstart;
    const int cell_y = get_global_id(1) * 2 + hstart;
    if (cell_x + 2 >= width || cell_y + 2 >= height) return;

    const int beside = cell_y * pitch + pitch * row + cell_x + (column ^ 1); // in the row of the samples
    const int across = (plane[beside - 1] + plane[beside + 1] - G[beside - 1] - G[beside + 1]) >> 1;
    plane[beside] = clamp(G[beside] + across, lo, hi);

    const int below = cell_y * pitch + pitch * (row ^ 1) + cell_x + column; // in their column
    const int upright = (plane[below - pitch] + plane[below + pitch] - G[below - pitch] - G[below + pitch]) >> 1;
    plane[below] = clamp(G[below] + upright, lo, hi);

    const int centre = cell_y * pitch + pitch * (row ^ 1) + cell_x + (column ^ 1); // between four of them
    int corners = 1;
    for (int dy = -pitch; dy <= pitch; dy += 2 * pitch)
        for (int dx = -1; dx <= 1; dx += 2) corners += plane[centre + dy + dx] - G[centre + dy + dx];
    plane[centre] = clamp(G[centre] + (corners >> 2), lo, hi);
}

// One kernel for each place that the colour can have in the cell.
#define FILL(name, plane, column, row)                                                                                 \
    kernel void name(global short* pSrcB, global short* pSrcG, global short* pSrcR, int src_width, int src_height,     \
                     int src_pitch, int slice_pitch, int hstart, int wstart, int pat, int lo, int hi) {                \
        fill_colour(plane, pSrcG, src_width, src_height, src_pitch, hstart, wstart, column, row, lo, hi);              \
    }
FILL(Knl_AHD_InterB0, pSrcB, 1, 1) // R G / G B
FILL(Knl_AHD_InterB1, pSrcB, 1, 0) // G B / R G
FILL(Knl_AHD_InterB2, pSrcB, 0, 0) // B G / G R
FILL(Knl_AHD_InterB3, pSrcB, 0, 1) // G R / B G
FILL(Knl_AHD_InterR0, pSrcR, 0, 0)
FILL(Knl_AHD_InterR1, pSrcR, 0, 1)
FILL(Knl_AHD_InterR2, pSrcR, 1, 1)
FILL(Knl_AHD_InterR3, pSrcR, 1, 0)

// The cube root of CIELab, of light from 0 to 1.
float lightness(float light) { return light > 0.008856f ? power(light, 1.0f / 3.0f) : 7.787f * light + 16.0f / 116.0f; }

// To CIELab: four 16-bit values a pixel, the last one unused. cam0 to cam2 turn R, G, B into X, Y, Z.
kernel void Knl_CIELab2(global const short* pSrcB, global const short* pSrcG, global const short* pSrcR, int src_width,
                        int src_pitch, global short* pDst0, int dst_width, int dst_height, int dst_pitch, float4 cam0,
                        float4 cam1, float4 cam2) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= dst_width || y >= dst_height) return;
    const int at = y * src_pitch + x;
    const float r = pSrcR[at] * (1.0f / 16383.0f);
    const float g = pSrcG[at] * (1.0f / 16383.0f);
    const float b = pSrcB[at] * (1.0f / 16383.0f);
    const float fx = lightness(clamp(cam0.x * r + cam0.y * g + cam0.z * b, 0.0f, 1.0f));
    const float fy = lightness(clamp(cam1.x * r + cam1.y * g + cam1.z * b, 0.0f, 1.0f));
    const float fz = lightness(clamp(cam2.x * r + cam2.y * g + cam2.z * b, 0.0f, 1.0f));
    const short4 lab = {64.0f * (116.0f * fy - 16.0f), 32000.0f * (fx - fy), 12800.0f * (fy - fz), 0};
    vstore4(lab, x, pDst0 + y * dst_pitch);
}

// To Y, U, V instead, which is cheaper. yuv0: the highest and lowest value, the offset of U and V with the rounding
// half, then the weights of Y for R, G, B and of U for R, G; yuv1: of U for B and of V for R, G, B; all with 14
// fractional bits.
kernel void Knl_CIEYuv(global const short* pSrcB, global const short* pSrcG, global const short* pSrcR, int src_width,
                       int src_pitch, global short* pDst, int dst_width, int dst_pitch, int8 yuv0, int4 yuv1) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= src_width || x >= dst_width) return;
    const int at = y * src_pitch + x;
    const int r = pSrcR[at], g = pSrcG[at], b = pSrcB[at];
    const int luma = (yuv0.s3 * r + yuv0.s4 * g + yuv0.s5 * b + 8192) >> 14;
    const int u = (yuv0.s6 * r + yuv0.s7 * g + yuv1.s0 * b + yuv0.s2) >> 14;
    const int v = (yuv1.s1 * r + yuv1.s2 * g + yuv1.s3 * b + yuv0.s2) >> 14;
    vstore4(convert_short4(clamp((int4)(luma, u, v, 0), yuv0.s1, yuv0.s0)), x, pDst + y * dst_pitch);
}

constant sampler_t kPixels = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;

// How far the left, right, upper and lower neighbours are from a pixel: in lightness, and in colour squared.
void distances(read_only image2d_t lab, int x, int y, float4* light, float4* colour) {
    const float4 here = convert_float4(read_imagei(lab, kPixels, (int2)(x, y)));
    const float4 left = convert_float4(read_imagei(lab, kPixels, (int2)(x - 1, y))) - here;
    const float4 right = convert_float4(read_imagei(lab, kPixels, (int2)(x + 1, y))) - here;
    const float4 above = convert_float4(read_imagei(lab, kPixels, (int2)(x, y - 1))) - here;
    const float4 below = convert_float4(read_imagei(lab, kPixels, (int2)(x, y + 1))) - here;
    *light = fabs((float4)(left.x, right.x, above.x, below.x));
    const float4 a = {left.y, right.y, above.y, below.y};
    const float4 b = {left.z, right.z, above.z, below.z};
    *colour = a * a + b * b;
}

// Counts, for both directions, the neighbours that look alike. What counts as alike is the larger difference along
// the direction of interpolation, in the direction where that is smaller.
kernel void Knl_HomoMap(read_only image2d_t pSrc0, read_only image2d_t pSrc1, global uchar* pDst0, global uchar* pDst1,
                        int slice_pitch, int width, int height, int pitch, int hstart, int wstart) {
    const int x = get_global_id(0) + wstart;
    const int y = get_global_id(1) + hstart;
    if (x >= width || y >= height) return;
    float4 light0, light1, colour0, colour1;
    distances(pSrc0, x, y, &light0, &colour0);
    distances(pSrc1, x, y, &light1, &colour1);
    const float light = fmin(fmax(light0.x, light0.y), fmax(light1.z, light1.w));
    const float colour = fmin(fmax(colour0.x, colour0.y), fmax(colour1.z, colour1.w));
    const int4 alike0 = (light0 <= light) & (colour0 <= colour); // -1 for each one
    const int4 alike1 = (light1 <= light) & (colour1 <= colour);
    pDst0[y * pitch + x] = -(alike0.x + alike0.y + alike0.z + alike0.w);
    pDst1[y * pitch + x] = -(alike1.x + alike1.y + alike1.z + alike1.w);
}

// The sum, or with `normalize` the mean, of 3 x 3 pixels; four of them a work item.
kernel void Knl_Box(global const uchar* pSrc, int src_width, int src_height, int src_pitch, global uchar* pDst,
                    int dst_width, int dst_height, int dst_pitch, int normalize) {
    const int first = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (y >= dst_height) return;
    for (int x = first; x < min(first + 4, dst_width); ++x) {
        int sum = 0;
        for (int row = max(y - 1, 0); row <= min(y + 1, src_height - 1); ++row)
            for (int column = max(x - 1, 0); column <= min(x + 1, src_width - 1); ++column)
                sum += pSrc[row * src_pitch + column];
        pDst[y * dst_pitch + x] = normalize ? (sum + 4) / 9 : sum;
    }
}

// Leaves in the planes of direction 0 what the more even direction has, or the mean where both are alike. Two pixels
// a work item.
kernel void Knl_HO2BGR(global const uchar* pSrc0, global const uchar* pSrc1, global short* pSrcB0, global short* pSrcG0,
                       global short* pSrcR0, global const short* pSrcB1, global const short* pSrcG1,
                       global const short* pSrcR1, int src_pitch, int width, int height, int pitch, int wstart,
                       int hstart) {
    const int first = get_global_id(0) * 2 + wstart;
    const int y = get_global_id(1) + hstart;
    if (y >= height) return;
    for (int x = first; x < min(first + 2, width); ++x) {
        const int even0 = pSrc0[y * pitch + x];
        const int even1 = pSrc1[y * pitch + x];
        if (even0 > even1) continue;
        const int at = y * src_pitch + x;
        const bool alike = even0 == even1;
        pSrcB0[at] = alike ? (pSrcB0[at] + pSrcB1[at]) >> 1 : pSrcB1[at];
        pSrcG0[at] = alike ? (pSrcG0[at] + pSrcG1[at]) >> 1 : pSrcG1[at];
        pSrcR0[at] = alike ? (pSrcR0[at] + pSrcR1[at]) >> 1 : pSrcR1[at];
    }
}

// Three stages that take coloured specks out: blue and red as differences from green, their 3 x 3 medians, and back.
// The first and the last take four pixels a work item.

kernel void Knl_MedianFilter0_1(global short* pSrcB, global const short* pSrcG, global short* pSrcR, int src_pitch) {
    const int at = get_global_id(1) * src_pitch + get_global_id(0) * 4;
    const short4 green = vload4(0, pSrcG + at);
    vstore4(sub_sat(vload4(0, pSrcB + at), green), 0, pSrcB + at);
    vstore4(sub_sat(vload4(0, pSrcR + at), green), 0, pSrcR + at);
}

#define SORT(a, b)                                                                                                     \
    {                                                                                                                  \
        const short smaller = min(a, b);                                                                               \
        b = max(a, b);                                                                                                 \
        a = smaller;                                                                                                   \
    }

short median9(global const short* at, int pitch) {
    short a = at[-pitch - 1], b = at[-pitch], c = at[-pitch + 1];
    short d = at[-1], e = at[0], f = at[1];
    short g = at[pitch - 1], h = at[pitch], i = at[pitch + 1];
    SORT(a, b)
    SORT(b, c)
    SORT(a, b) SORT(d, e) SORT(e, f) SORT(d, e) SORT(g, h) SORT(h, i) SORT(g, h)
        // The largest of the lowest, the middle one of the middle and the lowest of the largest have the median among
        // them.
        short low = max(max(a, d), g),
              high = min(min(c, f), i);
    short middle = max(min(b, e), min(max(b, e), h));
    SORT(low, middle) SORT(middle, high) SORT(low, middle) return middle;
}

kernel void Knl_MedianFilter1_1(global const short* pSrcB, global const short* pSrcR, global short* pDstB,
                                global short* pDstR, int src_width, int src_height, int src_pitch, int wstart,
                                int hstart) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= src_width || y >= src_height) return;
    const int at = y * src_pitch + x;
    const bool inside = x >= wstart && y >= hstart && x < src_width - wstart && y < src_height - hstart;
    pDstB[at] = inside ? median9(pSrcB + at, src_pitch) : pSrcB[at];
    pDstR[at] = inside ? median9(pSrcR + at, src_pitch) : pSrcR[at];
}

kernel void Knl_MedianFilter2_1(global const short* pSrcB, global const short* pSrcG, global const short* pSrcR,
                                global short* pDstB, global short* pDstR, int src_pitch, int lo, int hi) {
    const int at = get_global_id(1) * src_pitch + get_global_id(0) * 4;
    const int4 green = convert_int4(vload4(0, pSrcG + at));
    const int4 blue = clamp(convert_int4(vload4(0, pSrcB + at)) + green, lo, hi);
    const int4 red = clamp(convert_int4(vload4(0, pSrcR + at)) + green, lo, hi);
    vstore4(convert_short4(blue), 0, pDstB + at);
    vstore4(convert_short4(red), 0, pDstR + at);
}
