// Adaptive homogeneity-directed demosaicing: the frame is interpolated along the rows and along the columns, and each
// pixel takes the direction in which its neighbourhood is more even to the eye. Plane sets and maps end in 0 for the
// horizontal direction and in 1 for the vertical one.
#include "bayer.clh"
#include "launch.h"
#include "number.clh"
#include "yuv.clh"

// Spreads the samples over both sets of colour planes, two columns a work item. Each plane gets the cell's own sample
// of its colour at every position; away from the border the next stages replace the copies.
kernel void Knl_Merge2(global const short* samples, Shape shape, global short* blue0, global short* green0,
                       global short* red0, global short* blue1, global short* green1, global short* red1,
                       Shape plane_shape, int pat) {
    const int x = get_global_id(0) * 2;
    const int y = get_global_id(1);
    if (x + 1 >= shape.cols || y >= shape.rows) return;

    global const short* row = samples + y * shape.pitch + x;
    global const short* cell = samples + (y & ~1) * shape.pitch + x;
    const short green = row[colour_at(pat, y, 0) == 1 ? 0 : 1];
    short blue = 0, red = 0;
    for (int position = 0; position < 4; ++position) {
        const short sample = cell[(position >> 1) * shape.pitch + (position & 1)];
        const int colour = colour_at(pat, position >> 1, position);
        if (colour == 0) blue = sample;
        if (colour == 2) red = sample;
    }
    const int at = y * plane_shape.pitch + x;
    vstore2((short2)blue, 0, blue0 + at);
    vstore2((short2)blue, 0, blue1 + at);
    vstore2((short2)green, 0, green0 + at);
    vstore2((short2)green, 0, green1 + at);
    vstore2((short2)red, 0, red0 + at);
    vstore2((short2)red, 0, red1 + at);
}

// Green between two green samples, corrected by how the other colour bends there.
short between(int before2, int before, int centre, int after, int after2) {
    const int guess = ((before + centre + after) * 2 - before2 - after2) >> 2;
    return clamp(guess, min(before, after), max(before, after));
}

// Green at the red and blue positions, along the row into green0 and along the column into green1.
kernel void Knl_InterGG2(global const short* blue, global short* green0, global const short* red, global short* green1,
                         Shape shape, int pat) {
    const int y = get_global_id(1) + DIRECTED_MARGIN;
    const int x = get_global_id(0) * 2 + DIRECTED_MARGIN + (colour_at(pat, y, DIRECTED_MARGIN) & 1);
    if (x + 2 >= shape.cols) return;

    const int at = y * shape.pitch + x;
    global const short* own = (colour_at(pat, y, x) == 0 ? blue : red) + at;
    global const short* green = green0 + at;
    const int up = -shape.pitch, down = shape.pitch;
    green1[at] = between(own[2 * up], green[up], own[0], green[down], own[2 * down]);
    green0[at] = between(own[-2], green[-1], own[0], green[1], own[2]);
}

// Fills one colour plane from its own samples, which lie at (column, row) of each cell, and the finished green of the
// same direction. A work item fills the three empty positions of one cell.
void fill_colour(global short* plane, global const short* G, Shape shape, int column, int row) {
    const int pitch = shape.pitch;
    const int cell_x = get_global_id(0) * 2 + DIRECTED_MARGIN;
    const int cell_y = get_global_id(1) * 2 + DIRECTED_MARGIN;
    if (cell_x + 2 >= shape.cols || cell_y + 2 >= shape.rows) return;

    const int beside = cell_y * pitch + pitch * row + cell_x + (column ^ 1); // in the row of the samples
    const int across = (plane[beside - 1] + plane[beside + 1] - G[beside - 1] - G[beside + 1]) >> 1;
    plane[beside] = clamp(G[beside] + across, -FULL_RANGE, FULL_RANGE);

    const int below = cell_y * pitch + pitch * (row ^ 1) + cell_x + column; // in their column
    const int upright = (plane[below - pitch] + plane[below + pitch] - G[below - pitch] - G[below + pitch]) >> 1;
    plane[below] = clamp(G[below] + upright, -FULL_RANGE, FULL_RANGE);

    const int centre = cell_y * pitch + pitch * (row ^ 1) + cell_x + (column ^ 1); // between four of them
    int corners = 1;
    for (int dy = -pitch; dy <= pitch; dy += 2 * pitch)
        for (int dx = -1; dx <= 1; dx += 2) corners += plane[centre + dy + dx] - G[centre + dy + dx];
    plane[centre] = clamp(G[centre] + (corners >> 2), -FULL_RANGE, FULL_RANGE);
}

// One kernel for each place that the colour can have in the cell.
#define FILL(name, column, row)                                                                                        \
    kernel void name(global short* plane, global const short* green, Shape shape) {                                    \
        fill_colour(plane, green, shape, column, row);                                                                 \
    }
FILL(Knl_AHD_InterB0, 1, 1) // R G / G B
FILL(Knl_AHD_InterB1, 1, 0) // G B / R G
FILL(Knl_AHD_InterB2, 0, 0) // B G / G R
FILL(Knl_AHD_InterB3, 0, 1) // G R / B G
FILL(Knl_AHD_InterR0, 0, 0)
FILL(Knl_AHD_InterR1, 0, 1)
FILL(Knl_AHD_InterR2, 1, 1)
FILL(Knl_AHD_InterR3, 1, 0)

// The cube root of CIELab, of light from 0 to 1.
float lightness(float light) { return light > 0.008856f ? power(light, 1.0f / 3.0f) : 7.787f * light + 16.0f / 116.0f; }

// To CIELab: four 16-bit values a pixel, the last one unused.
kernel void Knl_CIELab2(global const short* blue, global const short* green, global const short* red, Shape shape,
                        global short* lab, Shape lab_shape) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    const int at = y * shape.pitch + x;
    const float r = red[at] * (1.0f / FULL_RANGE);
    const float g = green[at] * (1.0f / FULL_RANGE);
    const float b = blue[at] * (1.0f / FULL_RANGE);
    // From the camera's colours to X, Y, Z; every row adds up to 1, so that gray stays gray.
    const float fx = lightness(clamp(0.6806099f * r + 0.0351538f * g + 0.2842362f * b, 0.0f, 1.0f));
    const float fy = lightness(clamp(0.2483343f * r + 0.7166106f * g + 0.0350551f * b, 0.0f, 1.0f));
    const float fz = lightness(clamp(0.1077901f * r - 0.5059596f * g + 1.3984483f * b, 0.0f, 1.0f));
    vstore4((short4)(64.0f * (116.0f * fy - 16.0f), 32000.0f * (fx - fy), 12800.0f * (fy - fz), 0), x,
            lab + y * lab_shape.pitch);
}

// To Y, U, V instead, which is cheaper.
kernel void Knl_CIEYuv(global const short* blue, global const short* green, global const short* red, Shape shape,
                       global short* lab, Shape lab_shape) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    const int at = y * shape.pitch + x;
    int8 luma, u, v;
    to_yuv(blue[at], green[at], red[at], &luma, &u, &v);
    vstore4((short4)(luma.s0, u.s0, v.s0, 0), x, lab + y * lab_shape.pitch);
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
kernel void Knl_HomoMap(read_only image2d_t lab0, read_only image2d_t lab1, global uchar* even0, global uchar* even1,
                        Shape shape) {
    const int x = get_global_id(0) + 1;
    const int y = get_global_id(1) + 1;
    if (x >= shape.cols || y >= shape.rows) return;
    float4 light0, light1, colour0, colour1;
    distances(lab0, x, y, &light0, &colour0);
    distances(lab1, x, y, &light1, &colour1);
    const float light = fmin(fmax(light0.x, light0.y), fmax(light1.z, light1.w));
    const float colour = fmin(fmax(colour0.x, colour0.y), fmax(colour1.z, colour1.w));
    const int4 alike0 = (light0 <= light) & (colour0 <= colour); // -1 for each one
    const int4 alike1 = (light1 <= light) & (colour1 <= colour);
    even0[y * shape.pitch + x] = -(alike0.x + alike0.y + alike0.z + alike0.w);
    even1[y * shape.pitch + x] = -(alike1.x + alike1.y + alike1.z + alike1.w);
}

// The sum of 3 x 3 pixels; four of them a work item.
kernel void Knl_Box(global const uchar* from, global uchar* sums, Shape shape) {
    const int first = get_global_id(0) * 4;
    const int y = get_global_id(1);
    if (y >= shape.rows) return;
    for (int x = first; x < min(first + 4, shape.cols); ++x) {
        int sum = 0;
        for (int row = max(y - 1, 0); row <= min(y + 1, shape.rows - 1); ++row)
            for (int column = max(x - 1, 0); column <= min(x + 1, shape.cols - 1); ++column)
                sum += from[row * shape.pitch + column];
        sums[y * shape.pitch + x] = sum;
    }
}

// Leaves in the planes of direction 0 what the more even direction has, or the mean where both are alike. Two pixels
// a work item.
kernel void Knl_HO2BGR(global const uchar* even0, global const uchar* even1, global short* blue0, global short* green0,
                       global short* red0, global const short* blue1, global const short* green1,
                       global const short* red1, Shape shape) {
    const int first = get_global_id(0) * 2 + 1;
    const int y = get_global_id(1) + 1;
    if (y >= shape.rows) return;
    for (int x = first; x < min(first + 2, shape.cols); ++x) {
        const int at = y * shape.pitch + x;
        if (even0[at] > even1[at]) continue;
        const bool alike = even0[at] == even1[at];
        blue0[at] = alike ? (blue0[at] + blue1[at]) >> 1 : blue1[at];
        green0[at] = alike ? (green0[at] + green1[at]) >> 1 : green1[at];
        red0[at] = alike ? (red0[at] + red1[at]) >> 1 : red1[at];
    }
}

// Three stages that take coloured specks out: blue and red as differences from green, their 3 x 3 medians, and back.
// The first and the last take four pixels a work item.

kernel void Knl_MedianFilter0_1(global short* blue, global const short* green_plane, global short* red, Shape shape) {
    const int at = get_global_id(1) * shape.pitch + get_global_id(0) * 4;
    const short4 green = vload4(0, green_plane + at);
    vstore4(sub_sat(vload4(0, blue + at), green), 0, blue + at);
    vstore4(sub_sat(vload4(0, red + at), green), 0, red + at);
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
    SORT(a, b)
    SORT(d, e) SORT(e, f) SORT(d, e) SORT(g, h) SORT(h, i) SORT(g, h)
        // The largest of the lowest, the middle one of the middle and the lowest of the largest have the median among
        // them.
        short low = max(max(a, d), g),
              high = min(min(c, f), i);
    short middle = max(min(b, e), min(max(b, e), h));
    SORT(low, middle) SORT(middle, high) SORT(low, middle) return middle;
}

kernel void Knl_MedianFilter1_1(global const short* blue, global const short* red, global short* blue_median,
                                global short* red_median, Shape shape) {
    const int x = get_global_id(0);
    const int y = get_global_id(1);
    if (x >= shape.cols || y >= shape.rows) return;
    const int at = y * shape.pitch + x;
    const bool inside = x >= 1 && y >= 1 && x < shape.cols - 1 && y < shape.rows - 1;
    blue_median[at] = inside ? median9(blue + at, shape.pitch) : blue[at];
    red_median[at] = inside ? median9(red + at, shape.pitch) : red[at];
}

kernel void Knl_MedianFilter2_1(global const short* blue_median, global const short* red_median,
                                global const short* green_plane, global short* blue_plane, global short* red_plane,
                                Shape shape) {
    const int at = get_global_id(1) * shape.pitch + get_global_id(0) * 4;
    const int4 green = convert_int4(vload4(0, green_plane + at));
    const int4 blue = clamp(convert_int4(vload4(0, blue_median + at)) + green, -FULL_RANGE, FULL_RANGE);
    const int4 red = clamp(convert_int4(vload4(0, red_median + at)) + green, -FULL_RANGE, FULL_RANGE);
    vstore4(convert_short4(blue), 0, blue_plane + at);
    vstore4(convert_short4(red), 0, red_plane + at);
}
