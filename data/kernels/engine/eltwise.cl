// Two tensors combined element by element. A side of one element repeats along that side; where one tensor has fewer
// channels, each serves as many in a row.
#include "tensor.clh"

#include "activation.clh"

INLINE Lanes operand(Source tensor, Shape shape, Shape out, int x, int y, int plane) {
    const int depth = plane % out.depth, channel = plane / out.depth % out.channels,
              batch = plane / out.depth / out.channels;
    const int own =
        ((shape.batches == 1 ? 0 : batch) * shape.channels + channel / (out.channels / shape.channels)) * shape.depth +
        (shape.depth == 1 ? 0 : depth);
    const int row = shape.height == 1 ? 0 : y;
    if (shape.width == 1 && out.width > 1) return load1(tensor, shape, 0, row, own);
    return load(tensor, shape, x, row, own);
}

kernel void kernel_eltwise(Source first, Shape first_shape, Source second, Shape second_shape, Target out,
                           Shape out_shape, Constants slopes, int method, Activation activation) {
    HERE;
    const Lanes a = operand(first, first_shape, out_shape, x, y, plane);
    const Lanes b = operand(second, second_shape, out_shape, x, y, plane);
    const Lanes result = method == ELTWISE_SUM       ? a + b
                         : method == ELTWISE_MAXIMUM ? LARGER(a, b)
                                                     : a * b;
    store(out, out_shape, x, y, plane, activate(activation, slopes, channel_of(out_shape, plane), result));
}
