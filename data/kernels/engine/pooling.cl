// Pooling over windows. Elements outside the input never win a maximum; averages count them or not.
#include "tensor.clh"

kernel void kernel_pooling(Source in, Shape in_shape, Target out, Shape out_shape, Window window) {
    HERE;
    const int left = x * window.stride_width - window.left;
    int top = y * window.stride_height - window.top;
    if (!window.average) top = min(top, in_shape.height - 1); // maxima of nothing are the nearest element
    const bool inside = left >= 0 && left + (LANES - 1) * window.stride_width + window.width <= in_shape.width;
    const int first = max(0, -top), last = min(window.height, in_shape.height - top);
    const int columns = min(window.width, in_shape.width - left);
    const float nothing = window.average ? 0 : -INFINITY;
    Lanes result = nothing;
    for (int ky = first; ky < last; ++ky) {
        Spot from = spot(in, in_shape, left, top + ky, plane);
        for (int kx = 0; kx < columns; ++kx, from = beside(in_shape, from, 1, 0)) {
            Lanes v;
            if (inside) {
                v = load_every(window.stride_width, in, in_shape, from);
            } else {
                const LaneNumbers there = columns_there(window.stride_width, in_shape, left + kx);
                v = select((Lanes)nothing, load_there(there, window.stride_width, in, in_shape, from), there);
            }
            result = window.average ? result + v : LARGER(result, v);
        }
    }
    if (window.average) {
        const LaneNumbers start = left + LANE_NUMBERS * window.stride_width;
        const bool all = window.counted_right != 0;
        const LaneNumbers own = max(min(start + window.width, (LaneNumbers)in_shape.width) - max(start, 0), 0);
        const LaneNumbers across = all ? min(start + window.width, (LaneNumbers)window.counted_right) - start : own;
        const int rows = all ? min(top + window.height, window.counted_bottom) - top : last - first;
        if (all && window.border != 0)
            result += window.border * GLUE(convert_float, LANES)(across * rows - own * max(last - first, 0));
        result /= GLUE(convert_float, LANES)(max(across, 1) * max(rows, 1));
    }
    if (!window.average && (out_shape.width - 1) * window.stride_width - window.left >= in_shape.width) {
        float edge = -INFINITY;
        for (int ky = first; ky < last; ++ky) {
            const float v = load1(in, in_shape, in_shape.width - 1, top + ky, plane);
            edge = LARGER(edge, v);
        }
        result = select(result, (Lanes)edge, left + LANE_NUMBERS * window.stride_width >= in_shape.width);
    }
    store(out, out_shape, x, y, plane, result);
}
