// Patterned pixel grouping: green along the smaller gradient first, then blue and red from colour differences.
//
// Samples may be negative. Every kernel writes whole vectors, with the frame's own samples between the new ones. The
// last work item of a row steps back to stay inside it and repeats a few columns of its neighbour.

#include "bayer.clh"
#include "vectors.clh"

short8 twice(short4 v) { return (short8)(v.x, v.x, v.y, v.y, v.z, v.z, v.w, v.w); }

// The frame's border, which the other kernels don't reach: at every position of a cell each plane gets the cell's own
// sample of its colour. Eight columns of two rows a work item.
kernel void Knl_PPG_Merge(global const short* pSrc, global short* pBval0, global short* pGval0, global short* pRval0,
                          int width, int src_pitch, int row_pitch, int pat) {
    const int cell_row = get_global_id(1);
    const int last_cell_row = get_global_size(1) - 1;
    const int x = min((int)get_global_id(0) * 8, width - 8);
    const int y = cell_row * 2;
    if (x >= 8 && x < width - 16 && cell_row >= 2 && cell_row <= last_cell_row - 2) return;

    const short8 even = vload8(0, pSrc + y * src_pitch + x);
    const short8 odd = vload8(0, pSrc + (y + 1) * src_pitch + x);
    const bool green_first = colour_at(pat, 0, 0) == 1;
    const short8 green_even = twice(green_first ? even.even : even.odd);
    const short8 green_odd = twice(green_first ? odd.odd : odd.even);
    const short8 other_even = twice(green_first ? even.odd : even.even);
    const short8 other_odd = twice(green_first ? odd.even : odd.odd);
    const bool blue_first = colour_at(pat, 0, green_first) == 0;
    const short8 blue = blue_first ? other_even : other_odd;
    const short8 red = blue_first ? other_odd : other_even;

    const int at = y * row_pitch + x;
    vstore8(green_even, 0, pGval0 + at);
    vstore8(green_odd, 0, pGval0 + at + row_pitch);
    vstore8(blue, 0, pBval0 + at);
    vstore8(blue, 0, pBval0 + at + row_pitch);
    vstore8(red, 0, pRval0 + at);
    vstore8(red, 0, pRval0 + at + row_pitch);
}

// Every other sample from `p` on.
int8 skip(global const short* p) { return convert_int8(vload16(0, p).even); }

int8 apart(int8 a, int8 b) { return max(a, b) - min(a, b); }

// One direction's guess at green, and how rough the picture is along it.
int8 green_guess(int8 centre, int8 before, int8 after, int8 before2, int8 after2, int8 before3, int8 after3,
                 int8* rough) {
    *rough = 3 * (apart(before2, centre) + apart(after2, centre) + apart(before, after)) +
             2 * (apart(after3, after) + apart(before3, before));
    const int8 guess = (before + centre + after - ((before2 + after2) >> 1)) >> 1;
    return clamp(guess, min(before, after), max(before, after));
}

// Green for a row, sixteen columns a work item. Blue, red and the green between them come from one frame.
kernel void Knl_PPG_InterG(global const short* pSrcB, global short* pSrcG, global const short* pSrcR, int src_width,
                           int src_pitch, int row_pitch, int start, int pat) {
    const int y = get_global_id(1) + start;
    const int first = start + (colour_at(pat, y, start) == 1);
    const int last = src_width - 19 - ((src_width - 19 - first) & 1);
    const int x = min(first + (int)get_global_id(0) * 16, last);

    global const short* at = (colour_at(pat, y, first) == 0 ? pSrcB : pSrcR) + y * src_pitch + x;
    const short16 left = vload16(0, at - 3);
    const short16 middle = vload16(0, at - 1);
    const short16 right = vload16(0, at + 1);
    const int8 centre = convert_int8(middle.odd);
    int8 rough_across, rough_down;
    const int8 across = green_guess(centre, convert_int8(middle.even), convert_int8(right.even), convert_int8(left.odd),
                                    convert_int8(right.odd), convert_int8(left.even), skip(at + 3), &rough_across);
    const int8 down = green_guess(centre, skip(at - src_pitch), skip(at + src_pitch), skip(at - 2 * src_pitch),
                                  skip(at + 2 * src_pitch), skip(at - 3 * src_pitch), skip(at + 3 * src_pitch),
                                  &rough_down);
    short16 row;
    row.even = convert_short8(select(down, across, rough_across <= rough_down));
    row.odd = right.even;
    vstore16(row, 0, pSrcG + y * row_pitch + x);
}

// Fills one colour plane from the frame's samples of that colour, which lie at (column, row) of each cell, and the
// finished green. A work item takes eight of them in a row, and the three empty positions to the right of and below
// each.
void fill_colour(global short* plane, global const short* pSrc, global const short* pSrcG, int width, int src_pitch,
                 int pitch, int column, int row) {
    const int y = (int)get_global_id(1) * 2 + row;
    const int last = width - 18 - ((width - 18 - column) & 1);
    const int x = min(column + (int)get_global_id(0) * 16, last);

    global const short* own = pSrc + y * src_pitch + x;
    global const short* green = pSrcG + y * pitch + x;
    const short8 samples = vload16(0, own).even;
    const int8 c00 = convert_int8(samples), c01 = skip(own + 2);
    const int8 c10 = skip(own + 2 * src_pitch), c11 = skip(own + 2 * src_pitch + 2);
    const short16 green_here = vload16(0, green), green_below = vload16(0, green + pitch);
    const int8 g00 = convert_int8(green_here.even), g01 = skip(green + 2);
    const int8 g10 = skip(green + 2 * pitch), g11 = skip(green + 2 * pitch + 2);
    const int8 across = (c00 + c01 + 2 * convert_int8(green_here.odd) - g00 - g01) >> 1;
    const int8 down = (c00 + c10 + 2 * convert_int8(green_below.even) - g00 - g10) >> 1;

    const int8 g = convert_int8(green_below.odd);
    const int8 falling = c00 + c11 + 2 * g - g00 - g11;
    const int8 rising = c01 + c10 + 2 * g - g01 - g10;
    const int8 rough_falling = apart(c00, c11) + apart(g00, g) + apart(g11, g);
    const int8 rough_rising = apart(c01, c10) + apart(g01, g) + apart(g10, g);
    const int8 smoother = select(rising, falling, rough_falling < rough_rising) >> 1;
    const int8 centre = select(smoother, (falling + rising) >> 2, rough_falling == rough_rising);

    short16 here, below;
    here.even = samples;
    here.odd = convert_short8_sat(across);
    below.even = convert_short8_sat(down);
    below.odd = convert_short8_sat(centre);
    global short* at = plane + y * pitch + x;
    vstore16(here, 0, at);
    vstore16(below, 0, at + pitch);
}

// One kernel for each place that the colour can have in the cell.
#define FILL(name, column, row)                                                                                        \
    kernel void name(global const short* pSrc, global const short* pSrcG, global short* plane, int src_width,          \
                     int src_pitch, int row_pitch, int start, int pat) {                                               \
        fill_colour(plane, pSrc, pSrcG, src_width, src_pitch, row_pitch, column, row);                                 \
    }
FILL(Knl_PPG_InterB0, 1, 1) // R G / G B
FILL(Knl_PPG_InterB1, 1, 0) // G B / R G
FILL(Knl_PPG_InterB2, 0, 0) // B G / G R
FILL(Knl_PPG_InterB3, 0, 1) // G R / B G
FILL(Knl_PPG_InterR0, 0, 0)
FILL(Knl_PPG_InterR1, 0, 1)
FILL(Knl_PPG_InterR2, 1, 1)
FILL(Knl_PPG_InterR3, 1, 0)
