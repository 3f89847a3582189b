// Elements moved, none changed. Where a whole row moves along, it moves as vectors.
#include "tensor.clh"

INLINE int plane_at(Shape shape, Place at) { return (at.n * shape.channels + at.c) * shape.depth + at.d; }
INLINE Place place_of(Shape shape, int x, int y, int plane) {
    const Place at = {plane / shape.depth / shape.channels, plane / shape.depth % shape.channels, y, x,
                      plane % shape.depth};
    return at;
}
INLINE float element(Source in, Shape shape, Place at) { return load1(in, shape, at.w, at.h, plane_at(shape, at)); }

// The element `first` and, for each step along the output's row, one `step` further. Every index stays in the tensor.
INLINE float walked(Source in, Shape shape, Place first, Place step, int steps) {
    const Place at = {first.n + step.n * steps, first.c + step.c * steps, first.h + step.h * steps,
                      first.w + step.w * steps, first.d + step.d * steps};
    return element(in, shape, at);
}

// Each axis of the input comes from an axis of the output, in the order n, c, h, w, d.
kernel void kernel_permute(Source in, Shape in_shape, Target out, Shape out_shape, int n, int c, int h, int w, int d) {
    HERE;
    const Place to = place_of(out_shape, x, y, plane);
    const int index[5] = {to.n, to.c, to.h, to.w, to.d};
    const Place from = {index[n], index[c], index[h], index[w], index[d]};
    if (w == 3) {
        store(out, out_shape, x, y, plane, load(in, in_shape, from.w, from.h, plane_at(in_shape, from)));
        return;
    }
    const Place step = {n == 3, c == 3, h == 3, w == 3, d == 3};
#define PERMUTED(i) walked(in, in_shape, from, step, min(i, out_shape.width - 1 - x))
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, PERMUTED));
}

// The same where the input's columns become rows. A work item makes four of these, which lie side by side in the input.
kernel void kernel_permute_columns(Source in, Shape in_shape, Target out, Shape out_shape, int n, int c, int h, int d) {
    const int x = get_global_id(0) * LANES, y = get_global_id(1) * 4, plane = get_global_id(2);
    const Place to = place_of(out_shape, x, y, plane);
    const int index[5] = {to.n, to.c, to.h, to.w, to.d};
    const Place from = {index[n], index[c], index[h], y, index[d]};
    float4 columns[LANES];
    EACH(i, LANES) {
        const int steps = min(i, out_shape.width - 1 - x);
        const Place at = {from.n + (n == 3) * steps, from.c + (c == 3) * steps, from.h + (h == 3) * steps, y,
                          from.d + (d == 3) * steps};
        columns[i] = load4(in, in_shape, y, at.h, plane_at(in_shape, at));
    }
#define ROW_0(i) columns[i].x
#define ROW_1(i) columns[i].y
#define ROW_2(i) columns[i].z
#define ROW_3(i) columns[i].w
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, ROW_0));
    if (y + 1 < out_shape.height) store(out, out_shape, x, y + 1, plane, EACH_LANE(Lanes, ROW_1));
    if (y + 2 < out_shape.height) store(out, out_shape, x, y + 2, plane, EACH_LANE(Lanes, ROW_2));
    if (y + 3 < out_shape.height) store(out, out_shape, x, y + 3, plane, EACH_LANE(Lanes, ROW_3));
}

// Channels stand in a table of `across` columns that is turned.
kernel void kernel_transpose_axis_c(Source in, Shape in_shape, Target out, Shape out_shape, int across) {
    HERE;
    Place at = place_of(out_shape, x, y, plane);
    const int down = out_shape.channels / across;
    at.c = at.c % down * across + at.c / down;
    store(out, out_shape, x, y, plane, load(in, in_shape, x, y, plane_at(in_shape, at)));
}

kernel void kernel_shuffle_channel(Source in, Shape in_shape, Target out, Shape out_shape, int groups) {
    HERE;
    Place at = place_of(out_shape, x, y, plane);
    at.c = at.c % groups * (in_shape.channels / groups) + at.c / groups;
    store(out, out_shape, x, y, plane, load(in, in_shape, x, y, plane_at(in_shape, at)));
}

// Every element keeps its number. Numbers run along rows first, or along channels.
kernel void kernel_reshape_chw(Source in, Shape in_shape, Target out, Shape out_shape) {
    HERE;
    int number = (plane * out_shape.height + y) * out_shape.width + x;
    const int left = number % in_shape.width;
    int row = number / in_shape.width;
    if (left + min((int)LANES, out_shape.width - x) <= in_shape.width) {
        store(out, out_shape, x, y, plane, load(in, in_shape, left, row % in_shape.height, row / in_shape.height));
        return;
    }
    const int last = (plane * out_shape.height + y + 1) * out_shape.width - 1;
    float one[LANES];
    for (int i = 0, at = left; i < LANES; ++i) {
        one[i] = load1(in, in_shape, at, row % in_shape.height, row / in_shape.height);
        if (number + i < last && ++at == in_shape.width) at = 0, ++row;
    }
#define TAKEN(i) one[i]
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, TAKEN));
}

kernel void kernel_reshape_hwc(Source in, Shape in_shape, Target out, Shape out_shape) {
    HERE;
    const Place to = place_of(out_shape, x, y, plane);
    float one[LANES];
    for (int i = 0; i < LANES; ++i) {
        const int column = min(x + i, out_shape.width - 1);
        int number = ((to.n * out_shape.height + y) * out_shape.width + column) * out_shape.channels + to.c;
        Place from = {0, number % in_shape.channels, 0, 0, 0};
        number /= in_shape.channels;
        from.w = number % in_shape.width;
        from.h = number / in_shape.width % in_shape.height;
        from.n = number / in_shape.width / in_shape.height;
        one[i] = element(in, in_shape, from);
    }
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, TAKEN));
}

kernel void kernel_strided_slice(Source in, Shape in_shape, Target out, Shape out_shape, Place begin, Place step) {
    HERE;
    const Place to = place_of(out_shape, x, y, plane);
    const Place from = {begin.n + to.n * step.n, begin.c + to.c * step.c, begin.h + to.h * step.h,
                        begin.w + to.w * step.w, begin.d + to.d * step.d};
    if (step.w == 1) {
        store(out, out_shape, x, y, plane, load(in, in_shape, from.w, from.h, plane_at(in_shape, from)));
        return;
    }
    const Place along = {0, 0, 0, step.w, 0};
#define SLICED(i) walked(in, in_shape, from, along, min(i, out_shape.width - 1 - x))
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, SLICED));
}

// One of the outputs of a slice: the input from `begin` on.
INLINE void cut(Source in, Shape in_shape, Target out, Shape out_shape, Place begin) {
    HERE;
    Place at = place_of(out_shape, x, y, plane);
    at.n += begin.n;
    at.c += begin.c;
    store(out, out_shape, x, y, plane, load(in, in_shape, x + begin.w, y + begin.h, plane_at(in_shape, at)));
}
kernel void kernel_slice_common(Source in, Shape in_shape, Target out, Shape out_shape, Place begin) {
    cut(in, in_shape, out, out_shape, begin);
}
kernel void kernel_slice_axis_w(Source in, Shape in_shape, Target out, Shape out_shape, Place begin) {
    cut(in, in_shape, out, out_shape, begin);
}

kernel void kernel_tile(Source in, Shape in_shape, Target out, Shape out_shape) {
    HERE;
    const Place to = place_of(out_shape, x, y, plane);
    const Place from = {to.n % in_shape.batches, to.c % in_shape.channels, y % in_shape.height, x % in_shape.width,
                        to.d % in_shape.depth};
    const int row = plane_at(in_shape, from);
    if (from.w + min((int)LANES, out_shape.width - x) <= in_shape.width) {
        store(out, out_shape, x, y, plane, load(in, in_shape, from.w, from.h, row));
        return;
    }
#define REPEATED(i) load1(in, in_shape, (x + i) % in_shape.width, from.h, row)
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, REPEATED));
}

// The slices of the first tensor, along one axis, whose numbers the second one holds.
kernel void kernel_gather(Source in, Shape in_shape, Source numbers, Shape numbers_shape, Target out, Shape out_shape,
                          int axis) {
    HERE;
    const Place to = place_of(out_shape, x, y, plane);
    float one[LANES];
    for (int i = 0; i < LANES; ++i) {
        int at[4] = {to.n, to.c, to.h, min(x + i, out_shape.width - 1)};
        const int sides[4] = {in_shape.batches, in_shape.channels, in_shape.height, in_shape.width};
        Place number = {0, 0, 0, 0, 0};
        if (axis == 0) number.n = at[0];
        if (axis == 1) number.c = at[1];
        if (axis == 2) number.h = at[2];
        if (axis == 3) number.w = at[3];
        const int taken = (int)element(numbers, numbers_shape, number);
        at[axis] = clamp(taken < 0 ? taken + sides[axis] : taken, 0, sides[axis] - 1);
        const Place from = {at[0], at[1], at[2], at[3], 0};
        one[i] = element(in, in_shape, from);
    }
    store(out, out_shape, x, y, plane, EACH_LANE(Lanes, TAKEN));
}

// The input's channels and, behind them, channels of one value.
kernel void kernel_constexpand_axis_c(Source in, Shape in_shape, Target out, Shape out_shape, float value) {
    HERE;
    const Place at = place_of(out_shape, x, y, plane);
    store(out, out_shape, x, y, plane,
          at.c < in_shape.channels ? load(in, in_shape, x, y, plane_at(in_shape, at)) : (Lanes)value);
}
