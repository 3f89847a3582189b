// The channels of one place set against each other.
#include "tensor.clh"

#define FIRST_OF(shape)                                                                                                \
    (plane / ((shape).channels * (shape).depth) * (shape).channels * (shape).depth + plane % (shape).depth)

INLINE Lanes largest(Source in, Shape shape, int x, int y, int first) {
    Lanes result = load(in, shape, x, y, first);
    for (int c = 1; c < shape.channels; ++c) {
        const Lanes v = load(in, shape, x, y, first + c * shape.depth);
        result = LARGER(result, v);
    }
    return result;
}

// 1 where a channel has the largest value, also where several have it; else 0.
kernel void kernel_max_select(Source in, Shape in_shape, Target out, Shape out_shape) {
    HERE;
    const Lanes most = largest(in, in_shape, x, y, FIRST_OF(in_shape));
    store(out, out_shape, x, y, plane, select((Lanes)0, (Lanes)1, load(in, in_shape, x, y, plane) == most));
}

// Shares of the largest value; small ones become 0.
kernel void kernel_max_select_norm_step0(Source in, Shape in_shape, Target out, Shape out_shape, float threshold,
                                         float epsilon) {
    HERE;
    const Lanes share = load(in, in_shape, x, y, plane) / (epsilon + largest(in, in_shape, x, y, FIRST_OF(in_shape)));
    store(out, out_shape, x, y, plane, select((Lanes)0, share, share > threshold));
}

// Shares of the sum.
kernel void kernel_max_select_norm_step1(Source in, Shape in_shape, Target out, Shape out_shape, float epsilon) {
    HERE;
    const int first = FIRST_OF(in_shape);
    Lanes sum = 0;
    for (int c = 0; c < in_shape.channels; ++c) sum += load(in, in_shape, x, y, first + c * in_shape.depth);
    store(out, out_shape, x, y, plane, load(in, in_shape, x, y, plane) / (epsilon + sum));
}

kernel void kernel_normalizenn_axis_c(Source in, Shape in_shape, Target out, Shape out_shape, float epsilon) {
    const int x = get_global_id(0) * LANES, y = get_global_id(1), group = get_global_id(2);
    const int first = group / in_shape.depth * in_shape.channels * in_shape.depth + group % in_shape.depth;
    Lanes sum = epsilon;
    for (int c = 0; c < in_shape.channels; ++c) {
        const Lanes v = load(in, in_shape, x, y, first + c * in_shape.depth);
        sum = fma(v, v, sum);
    }
    const Lanes factor = 1 / sqrt(sum);
    for (int c = 0; c < in_shape.channels; ++c) {
        const int plane = first + c * in_shape.depth;
        store(out, out_shape, x, y, plane, load(in, in_shape, x, y, plane) * factor);
    }
}
