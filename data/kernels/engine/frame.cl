// Bayer frames on their way through a network, tile by tile. Tables turn samples into values on the network's curve and
// back: one for red, green and blue each.
#include "tensor.clh"

#define CURVE_WHITE 65535

// Which sample of a row, or which row, a cell has at its even or odd place. The last cell of a frame that begins with
// another colour reaches one sample past the edge; two samples back lies the same colour.
INLINE int sample_at(int cell, int odd, int first, int size) {
    const int at = first + 2 * cell + odd;
    return at < size ? at : at - 2;
}

// The frame's cell that stands at a place along one side of the tensor, or -1.
INLINE int cell_at(int place, int cells) {
    if (place < cells) return place;
    return place < cells + MIRRORED_CELLS ? 2 * cells - 2 - place : -1;
}

#define OF_COLOUR(plane, red, green, blue) ((plane) == 0 ? (red) : (plane) == 3 ? (blue) : (green))

INLINE float entering(global const ushort* row, FrameTile tile, int cell, int odd, global const ushort* curve,
                      int white) {
    cell = cell_at(cell, tile.width / 2);
    if (cell < 0) return 0;
    return curve[min((int)row[sample_at(cell, odd, tile.red_x, tile.width)], white)] * (1.0f / CURVE_WHITE);
}

kernel void kernel_enter_frame(global const ushort* frame, int pitch, FrameTile tile, global const ushort* red,
                               global const ushort* green, global const ushort* blue, int white, Target out,
                               Shape out_shape) {
    HERE;
    Lanes values = 0;
    const int from = cell_at(tile.top + y, tile.height / 2);
    if (from >= 0) {
        global const ushort* row = frame + (long)sample_at(from, plane >> 1, tile.red_y, tile.height) * pitch;
        global const ushort* curve = OF_COLOUR(plane, red, green, blue);
#define ENTERING(i) entering(row, tile, tile.left + x + i, plane & 1, curve, white)
        values = EACH_LANE(Lanes, ENTERING);
    }
    store(out, out_shape, x, y, plane, values);
}

// A tile's share of a sample: where it fades into a neighbour, the two of them add up to the whole.
INLINE uint share(uint value, int at, TileCells cells) {
    const int into = at - cells.start, before_end = cells.end - 1 - at;
    if (into < cells.fade_in) {
        const uint last = cells.fade_in - 1;
        return value - (value * (65536 * (last - into) / last) >> 16);
    }
    if (before_end < cells.fade_out) {
        const uint last = cells.fade_out - 1;
        return value * (65536 * (uint)before_end / last) >> 16;
    }
    return value;
}

// Tiles come row by row, each from left to right: the first one that has a share in a sample replaces what stands
// there.
kernel void kernel_leave_frame(Source in, Shape in_shape, FrameTile tile, TileCells rows, TileCells columns,
                               global const short* noise, int noise_first, int noise_pitch, global const ushort* red,
                               global const ushort* green, global const ushort* blue, global ushort* frame, int pitch) {
    HERE;
    const int row = tile.top + y, sample_y = tile.red_y + 2 * row + (plane >> 1);
    if (row < rows.start || row >= rows.end || sample_y >= tile.height) return;
    global const ushort* curve = OF_COLOUR(plane, red, green, blue);
    noise += noise_first + y * noise_pitch + x;
    float values[LANES];
    GLUE(vstore, LANES)(load(in, in_shape, x, y, plane), 0, values);
    for (int i = 0; i < LANES; ++i) {
        const int column = tile.left + x + i, sample_x = tile.red_x + 2 * column + (plane & 1);
        if (column < columns.start || column >= columns.end || sample_x >= tile.width) continue;
        const int value = convert_int(clamp(values[i], 0.0f, 1.0f) * CURVE_WHITE + 0.5f) + noise[i];
        const uint part = share(share(curve[clamp(value, 0, CURVE_WHITE)], row, rows), column, columns);
        global ushort* to = frame + (long)sample_y * pitch + sample_x;
        const bool first = row >= rows.start + rows.fade_in && column >= columns.start + columns.fade_in;
        *to = first ? part : *to + part;
    }
}
