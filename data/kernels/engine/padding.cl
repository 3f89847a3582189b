// A tensor with more around it, or less: -1 before an axis takes its first element away.
#include "tensor.clh"

int source_of(int mode, int at, int size) {
    if (mode == PADDING_REPLICATE) return clamp(at, 0, size - 1);
    const int apart = mode == PADDING_REFLECT ? 1 : 0; // whether the edge itself is repeated
    if (at < 0) at = -at - 1 + apart;
    if (at >= size) at = 2 * size - 1 - apart - at;
    return clamp(at, 0, size - 1);
}

kernel void kernel_padding(Source in, Shape in_shape, Target out, Shape out_shape, int mode, float value, int left,
                           int top, int front, int channel, int batch) {
    HERE;
    const int column = x - left;
    int row = y - top, depth = plane % out_shape.depth - front;
    const int c = plane / out_shape.depth % out_shape.channels - channel;
    const int n = plane / out_shape.depth / out_shape.channels - batch;
    const bool there = c >= 0 && c < in_shape.channels && n >= 0 && n < in_shape.batches;
    if (mode != PADDING_CONSTANT) {
        row = source_of(mode, row, in_shape.height);
        depth = source_of(mode, depth, in_shape.depth);
    }
    if (!there || row < 0 || row >= in_shape.height || depth < 0 || depth >= in_shape.depth) {
        store(out, out_shape, x, y, plane, value);
        return;
    }
    const int from = (n * in_shape.channels + c) * in_shape.depth + depth;
    if (column >= 0 && column + LANES <= in_shape.width) {
        store(out, out_shape, x, y, plane, load(in, in_shape, column, row, from));
        return;
    }
#define BORDERED(i)                                                                                                    \
    (mode != PADDING_CONSTANT ? load1(in, in_shape, source_of(mode, column + i, in_shape.width), row, from)            \
     : column + i < 0 || column + i >= in_shape.width ? value                                                          \
                                                      : load1(in, in_shape, column + i, row, from))
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, BORDERED));
}
