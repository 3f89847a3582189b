// Patterned pixel grouping: green along the smaller gradient first, then blue and red from colour differences, and from
// all three at once Y, U and V.
//
// Samples may be negative. Every kernel writes whole vectors. The last work item of a row steps back to stay inside it
// and repeats a few columns of its neighbour.

#include "bayer.clh"
#include "launch.h"
#include "vectors.clh"
#include "yuv.clh"

short8 twice(short4 v) { return (short8)(v.x, v.x, v.y, v.y, v.z, v.z, v.w, v.w); }

// Green at the frame's border, which the next kernel doesn't reach: at every position of a cell the cell's own sample.
// Eight columns of two rows a work item: first those of the two upper and the two lower rows of cells, then one at the
// left and two at the right end of every other row.
kernel void Knl_PPG_Merge(global const short* samples, Shape shape, global short* green, Shape green_shape, int pat) {
    const int across = (shape.cols + 7) / 8;
    const int beside = (int)get_global_id(0) - 4 * across;
    int cell_row = get_global_id(0) / across;
    if (cell_row >= 2) cell_row += shape.rows / 2 - 4;
    int group = get_global_id(0) % across;
    if (beside >= 0) {
        cell_row = 2 + beside / 3;
        group = (beside % 3 + across - 2) % across;
    }
    const int x = min(group * 8, shape.cols - 8);
    const int y = cell_row * 2;

    const short8 even = vload8(0, samples + y * shape.pitch + x);
    const short8 odd = vload8(0, samples + (y + 1) * shape.pitch + x);
    const bool green_first = colour_at(pat, 0, 0) == 1;
    vstore8(twice(green_first ? even.even : even.odd), 0, green + y * green_shape.pitch + x);
    vstore8(twice(green_first ? odd.odd : odd.even), 0, green + (y + 1) * green_shape.pitch + x);
}

// Every other sample from `p` on. The first one reads the sample before it too, the second one the one behind the last.
int8 skip(global const short* p) { return as_int8(vload16(0, p - 1)) >> 16; }
int8 skip_from(global const short* p) { return as_int8(vload16(0, p)) << 16 >> 16; }

int8 apart(int8 a, int8 b) { return max(a, b) - min(a, b); }

// One direction's guess at green, and how rough the picture is along it.
int8 green_guess(int8 centre, int8 before, int8 after, int8 before2, int8 after2, int8 before3, int8 after3,
                 int8* rough) {
    *rough = 3 * (apart(before2, centre) + apart(after2, centre) + apart(before, after)) +
             2 * (apart(after3, after) + apart(before3, before));
    const int8 guess = (before + centre + after - ((before2 + after2) >> 1)) >> 1;
    return clamp(guess, min(before, after), max(before, after));
}

// Green for a row, sixteen columns a work item.
kernel void Knl_PPG_InterG(global const short* samples, Shape shape, global short* green_plane, Shape green_shape,
                           int pat) {
    const int pitch = shape.pitch;
    const int y = get_global_id(1) + PPG_EDGE;
    const int first = PPG_EDGE + (colour_at(pat, y, PPG_EDGE) == 1);
    const int last = shape.cols - 19 - ((shape.cols - 19 - first) & 1);
    const int x = min(first + (int)get_global_id(0) * 16, last);

    global const short* at = samples + y * pitch + x;
    const int8 centre = skip(at), after = skip(at + 1);
    int8 rough_across, rough_down;
    const int8 across =
        green_guess(centre, skip(at - 1), after, skip(at - 2), skip(at + 2), skip(at - 3), skip(at + 3), &rough_across);
    const int8 down = green_guess(centre, skip(at - pitch), skip(at + pitch), skip(at - 2 * pitch),
                                  skip(at + 2 * pitch), skip(at - 3 * pitch), skip(at + 3 * pitch), &rough_down);
    const int8 green = select(down, across, rough_across <= rough_down);
    vstore16(as_short16((green & 0xffff) | (after << 16)), 0, green_plane + y * green_shape.pitch + x);
}

// The frame and its green.
typedef struct {
    global const short* samples;
    global const short* green;
    Shape shape;
    int green_pitch;
} Frame;

// One colour at one place, given where its samples lie in each cell. The frame's border has the cell's own sample.
int colour_there(Frame frame, int x, int y, int column, int row) {
    const int pitch = frame.shape.pitch, green_pitch = frame.green_pitch;
    if (x < column || y < row || x >= frame.shape.cols - 2 - column || y >= frame.shape.rows - 2 + row)
        return frame.samples[((y & ~1) + row) * pitch + (x & ~1) + column];
    global const short* at = frame.samples + y * pitch + x;
    global const short* green = frame.green + y * green_pitch + x;
    const bool beside = (x - column) & 1, below = (y - row) & 1;
    if (!beside && !below) return at[0];
    if (!below) return (at[-1] + at[1] + 2 * green[0] - green[-1] - green[1]) >> 1;
    if (!beside) return (at[-pitch] + at[pitch] + 2 * green[0] - green[-green_pitch] - green[green_pitch]) >> 1;
    const int c00 = at[-pitch - 1], c01 = at[-pitch + 1], c10 = at[pitch - 1], c11 = at[pitch + 1];
    const int g00 = green[-green_pitch - 1], g01 = green[-green_pitch + 1];
    const int g10 = green[green_pitch - 1], g11 = green[green_pitch + 1];
    const int falling = c00 + c11 + 2 * green[0] - g00 - g11;
    const int rising = c01 + c10 + 2 * green[0] - g01 - g10;
    const int apart_falling = abs(c00 - c11) + abs(g00 - green[0]) + abs(g11 - green[0]);
    const int apart_rising = abs(c01 - c10) + abs(g01 - green[0]) + abs(g10 - green[0]);
    if (apart_falling == apart_rising) return (falling + rising) >> 2;
    return (apart_falling < apart_rising ? falling : rising) >> 1;
}

void finish_one_by_one(Frame frame, int from, int to, int y, int column, int row, bool blue, global short* yuv) {
    for (int x = from; x < to; ++x) {
        const int own = colour_there(frame, x, y, column, row);
        const int other = colour_there(frame, x, y, 1 - column, 1 - row);
        int8 luma, u, v;
        to_yuv(blue ? own : other, frame.green[y * frame.green_pitch + x], blue ? other : own, &luma, &u, &v);
        yuv[3 * x] = luma.s0;
        yuv[3 * x + 1] = u.s0;
        yuv[3 * x + 2] = v.s0;
    }
}

// Finishes the rows that hold the samples of one colour, blue or red, at (column, row) of each cell. The other colour's
// lie in the rows above and below. A work item takes eight cells' width.
void finish_row(Frame frame, global short* yuv, int yuv_pitch, int column, int row, bool blue) {
    const int pitch = frame.shape.pitch, green_pitch = frame.green_pitch;
    const int y = (int)get_global_id(1) * 2 + row;
    const int first = 2 - column;
    const int last = frame.shape.cols - 20 + column;
    const int x = min(first + (int)get_global_id(0) * 16, last);
    yuv += y * yuv_pitch;
    if (get_global_id(0) == 0) finish_one_by_one(frame, 0, first, y, column, row, blue, yuv);
    if (x == last) finish_one_by_one(frame, last + 16, frame.shape.cols, y, column, row, blue, yuv);
    if (y == 0 || y >= frame.shape.rows - 2 + row) {
        finish_one_by_one(frame, x, x + 16, y, column, row, blue, yuv);
        return;
    }

    global const short* own = frame.samples + y * pitch + x;
    global const short* above = own - pitch;
    global const short* below = own + pitch;
    global const short* green = frame.green + y * green_pitch + x;
    const int8 c = skip(own), g = skip(green), g_beside = skip(green + 1);
    const int8 c_beside = (c + skip(own + 2) + 2 * g_beside - g - skip(green + 2)) >> 1;

    const int8 c00 = skip_from(above - 1), c01 = skip(above + 1), c10 = skip_from(below - 1), c11 = skip(below + 1);
    const int8 g00 = skip_from(green - green_pitch - 1), g01 = skip(green - green_pitch + 1);
    const int8 g10 = skip_from(green + green_pitch - 1), g11 = skip(green + green_pitch + 1);
    const int8 other_beside = (c01 + c11 + 2 * g_beside - g01 - g11) >> 1;
    const int8 falling = c00 + c11 + 2 * g - g00 - g11;
    const int8 rising = c01 + c10 + 2 * g - g01 - g10;
    const int8 rough_falling = apart(c00, c11) + apart(g00, g) + apart(g11, g);
    const int8 rough_rising = apart(c01, c10) + apart(g01, g) + apart(g10, g);
    const int8 smoother = select(rising, falling, rough_falling < rough_rising) >> 1;
    const int8 other = select(smoother, (falling + rising) >> 2, rough_falling == rough_rising);

    if (blue)
        store_yuv(c, g, other, c_beside, g_beside, other_beside, yuv + 3 * x);
    else
        store_yuv(other, g, c, other_beside, g_beside, c_beside, yuv + 3 * x);
}

// One kernel for each place that blue can have in the cell; red lies across from it. A work item finishes both rows of
// its cells, which look at the same samples.
#define FINISH(name, column, row)                                                                                      \
    kernel void name(global const short* samples, Shape shape, global const short* green, Shape green_shape,           \
                     global short* yuv, Shape yuv_shape) {                                                             \
        const Frame frame = {samples, green, shape, green_shape.pitch};                                                \
        finish_row(frame, yuv, yuv_shape.pitch, column, row, true);                                                    \
        finish_row(frame, yuv, yuv_shape.pitch, 1 - column, 1 - row, false);                                           \
    }
FINISH(Knl_PPG_InterBR0, 1, 1) // R G / G B
FINISH(Knl_PPG_InterBR1, 1, 0) // G B / R G
FINISH(Knl_PPG_InterBR2, 0, 0) // B G / G R
FINISH(Knl_PPG_InterBR3, 0, 1) // G R / B G
