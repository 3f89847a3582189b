// A whole plane, or all channels of one place, become one element. Planes are reduced by one group of work items each.
#include "tensor.clh"

#include "group.clh"

// An output with a single column: work items of LANES columns would waste all lanes but one.
INLINE void store1(Target out, Shape shape, int y, int plane, float value) { store(out, shape, 0, y, plane, value); }

// Every channel of the input has `depth` planes, every one of the output a single element.
kernel void kernel_global_pooling(Source in, Shape in_shape, Target out, Shape out_shape, int maximum, float factor) {
    local float shared[MOST_IN_GROUP];
    const int channel = get_group_id(1);
    const int vectors = (in_shape.width + LANES - 1) / LANES;
    const int rows = in_shape.height * in_shape.depth;
    const float nothing = maximum ? -INFINITY : 0;
    Lanes result = nothing;
    for (int i = get_local_id(0); i < vectors * rows; i += get_local_size(0)) {
        const int x = i % vectors * LANES, row = i / vectors;
        const Lanes v =
            select((Lanes)nothing,
                   load(in, in_shape, x, row % in_shape.height, channel * in_shape.depth + row / in_shape.height),
                   columns_there(1, in_shape, x));
        result = maximum ? LARGER(result, v) : result + v;
    }
    const float all = maximum ? group_max(shared, max_lanes(result)) : group_sum(shared, sum_lanes(result)) * factor;
    if (get_local_id(0) == 0) store1(out, out_shape, 0, channel, all);
}

kernel void kernel_global_pooling_max_axis_w(Source in, Shape in_shape, Target out, Shape out_shape) {
    const int y = get_global_id(1), plane = get_global_id(2);
    Lanes result = -INFINITY;
    for (int x = 0; x < in_shape.width; x += LANES) {
        const Lanes v = select((Lanes)-INFINITY, load(in, in_shape, x, y, plane), columns_there(1, in_shape, x));
        result = LARGER(result, v);
    }
    store1(out, out_shape, y, plane, max_lanes(result));
}

kernel void kernel_reduce_axis_c(Source in, Shape in_shape, Target out, Shape out_shape, int operation, float factor) {
    HERE;
    const int depth = plane % in_shape.depth, batch = plane / in_shape.depth;
    const int first = batch * in_shape.channels * in_shape.depth + depth;
    Lanes result = load(in, in_shape, x, y, first);
    for (int c = 1; c < in_shape.channels; ++c) {
        const Lanes v = load(in, in_shape, x, y, first + c * in_shape.depth);
        result = operation == REDUCE_SUM       ? result + v
                 : operation == REDUCE_MAXIMUM ? LARGER(result, v)
                                               : SMALLER(result, v);
    }
    store(out, out_shape, x, y, plane, operation == REDUCE_SUM ? result * factor : result);
}

// The first of equal elements counts, and none that is no number. `sign` is -1 for the smallest.
kernel void kernel_arg_axis_c(Source in, Shape in_shape, Target out, Shape out_shape, float sign) {
    HERE;
    const int depth = plane % in_shape.depth, batch = plane / in_shape.depth;
    const int first = batch * in_shape.channels * in_shape.depth + depth;
    Lanes best = -INFINITY, index = 0;
    for (int c = 0; c < in_shape.channels; ++c) {
        const Lanes v = sign * load(in, in_shape, x, y, first + c * in_shape.depth);
        index = select(index, (Lanes)c, v > best);
        best = fmax(best, v);
    }
    store(out, out_shape, x, y, plane, index);
}

kernel void kernel_arg_axis_w(Source in, Shape in_shape, Target out, Shape out_shape, float sign) {
    const int y = get_global_id(1), plane = get_global_id(2);
    float best = -INFINITY;
    int index = 0;
    for (int x = 0; x < in_shape.width; ++x) {
        const float v = sign * load1(in, in_shape, x, y, plane);
        if (!(v > best)) continue;
        best = v;
        index = x;
    }
    store1(out, out_shape, y, plane, index);
}

// Depth, row and column of a channel's largest element, side by side.
kernel void kernel_arg_axis_dhw(Source in, Shape in_shape, Target out, Shape out_shape, float sign) {
    local float values[MOST_IN_GROUP];
    local int places[MOST_IN_GROUP];
    const int channel = get_group_id(1), item = get_local_id(0);
    const int row_count = in_shape.height * in_shape.depth;
    float best = -INFINITY;
    int place = 0x7fffffff;
    for (int row = item; row < row_count; row += get_local_size(0))
        for (int x = 0; x < in_shape.width; ++x) {
            const float v =
                sign * load1(in, in_shape, x, row % in_shape.height, channel * in_shape.depth + row / in_shape.height);
            if (v > best || place == 0x7fffffff) {
                best = v;
                place = row * in_shape.width + x;
            }
        }
    values[item] = best;
    places[item] = place;
    for (int rest = get_local_size(0) / 2; rest > 0; rest /= 2) {
        barrier(CLK_LOCAL_MEM_FENCE);
        if (item < rest) {
            const float other = values[item + rest];
            if (other > values[item] || (other == values[item] && places[item + rest] < places[item])) {
                values[item] = other;
                places[item] = places[item + rest];
            }
        }
    }
    if (item != 0) return;
    const int row = places[0] / in_shape.width;
#define COORDINATE(i) (i == 0 ? row / in_shape.height : i == 1 ? row % in_shape.height : places[0] % in_shape.width)
    store(out, out_shape, 0, 0, channel, EACH_LANE(Lanes, COORDINATE));
}

// The largest elements of each column from the top down, and their rows. Equal ones come in the order of their rows.
kernel void kernel_topk(Source in, Shape in_shape, Target values, Shape values_shape, Target rows, Shape rows_shape) {
    const int x = get_global_id(0) * LANES, plane = get_global_id(2);
    Lanes last = INFINITY, last_row = -1;
    for (int i = 0; i < values_shape.height; ++i) {
        Lanes best = -INFINITY, best_row = in_shape.height;
        for (int y = 0; y < in_shape.height; ++y) {
            const Lanes v = load(in, in_shape, x, y, plane);
            const LaneNumbers left = v < last || (v == last && last_row < y);
            const LaneNumbers better = left && (v > best || best_row == in_shape.height);
            best = select(best, v, better);
            best_row = select(best_row, (Lanes)y, better);
        }
        store(values, values_shape, x, i, plane, best);
        store(rows, rows_shape, x, i, plane, best_row);
        last = best;
        last_row = best_row;
    }
}
