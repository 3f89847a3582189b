// Exponentials that add up to 1 along one axis.
#include "tensor.clh"

#include "group.clh"

// Along planes or rows: one work item takes a whole line of LANES neighbours.
#define ALONG(count, LINE_Y, LINE_PLANE)                                                                               \
    Lanes most = -INFINITY, sum = 0;                                                                                   \
    for (int i = 0; i < count; ++i) most = fmax(most, load(in, in_shape, x, LINE_Y, LINE_PLANE));                      \
    for (int i = 0; i < count; ++i) sum += exp(load(in, in_shape, x, LINE_Y, LINE_PLANE) - most);                      \
    const Lanes factor = 1 / sum;                                                                                      \
    for (int i = 0; i < count; ++i)                                                                                    \
        store(out, out_shape, x, LINE_Y, LINE_PLANE, exp(load(in, in_shape, x, LINE_Y, LINE_PLANE) - most) * factor);

kernel void kernel_softmax_axis_c(Source in, Shape in_shape, Target out, Shape out_shape) {
    const int x = get_global_id(0) * LANES, y = get_global_id(1), group = get_global_id(2);
    const int first = group / in_shape.depth * in_shape.channels * in_shape.depth + group % in_shape.depth;
    ALONG(in_shape.channels, y, first + i * in_shape.depth)
}

kernel void kernel_softmax_axis_h(Source in, Shape in_shape, Target out, Shape out_shape) {
    const int x = get_global_id(0) * LANES, plane = get_global_id(2);
    ALONG(in_shape.height, i, plane)
}

// Along a row: the group's items share it. Narrow rows have groups of one.
void softmax_row(local float* shared, Source in, Shape in_shape, Target out, Shape out_shape) {
    const int y = get_group_id(1), plane = get_group_id(2);
    const int start = get_local_id(0) * LANES, step = get_local_size(0) * LANES;
    Lanes most = -INFINITY, sum = 0;
    for (int x = start; x < in_shape.width; x += step)
        most = fmax(most, select((Lanes)-INFINITY, load(in, in_shape, x, y, plane), columns_there(1, in_shape, x)));
    const float top = group_max(shared, max_lanes(most));
    for (int x = start; x < in_shape.width; x += step)
        sum += select((Lanes)0, exp(load(in, in_shape, x, y, plane) - top), columns_there(1, in_shape, x));
    const float factor = 1 / group_sum(shared, sum_lanes(sum));
    for (int x = start; x < in_shape.width; x += step)
        store(out, out_shape, x, y, plane, exp(load(in, in_shape, x, y, plane) - top) * factor);
}

kernel void kernel_softmax_axis_w(Source in, Shape in_shape, Target out, Shape out_shape) {
    local float shared[MOST_IN_GROUP];
    softmax_row(shared, in, in_shape, out, out_shape);
}
