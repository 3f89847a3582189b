// Colours and camera pictures, full range. A picture is a plane of luma, then one of chroma pairs at half the height.
#include "tensor.clh"

// Two by two pixels share a pair; a work item makes LANES columns of two rows.
kernel void kernel_nv21_to_rgb(Source in, Shape in_shape, Target out, Shape out_shape, ColourOrder order) {
    const int x = get_global_id(0) * LANES, batch = get_global_id(2);
    const int row = min((int)get_global_id(1), out_shape.height / 2 - 1); // the last of an odd number has no own pairs
    const Lanes pairs = load(in, in_shape, x, row, 2 * batch + 1) - 128;
    Lanes first, second;
    first.even = first.odd = pairs.even;
    second.even = second.odd = pairs.odd;
    const Lanes u = order.u_first ? first : second, v = order.u_first ? second : first;
    for (int y = get_global_id(1) * 2; y < min((int)get_global_id(1) * 2 + 2, out_shape.height); ++y) {
        const Lanes luma = load(in, in_shape, x, y, 2 * batch);
        store(out, out_shape, x, y, 3 * batch + (order.blue_first ? 2 : 0), luma + 1.402f * v);
        store(out, out_shape, x, y, 3 * batch + 1, luma - 0.34414f * u - 0.71414f * v);
        store(out, out_shape, x, y, 3 * batch + (order.blue_first ? 0 : 2), luma + 1.772f * u);
    }
}

kernel void kernel_rgb_to_nv21(Source in, Shape in_shape, Target out, Shape out_shape, ColourOrder order) {
    const int x = get_global_id(0) * LANES, batch = get_global_id(2);
    for (int y = get_global_id(1) * 2; y < min((int)get_global_id(1) * 2 + 2, in_shape.height); ++y) {
        const Lanes r = load(in, in_shape, x, y, 3 * batch + (order.blue_first ? 2 : 0));
        const Lanes g = load(in, in_shape, x, y, 3 * batch + 1);
        const Lanes b = load(in, in_shape, x, y, 3 * batch + (order.blue_first ? 0 : 2));
        store(out, out_shape, x, y, 2 * batch, floor(clamp(0.299f * r + 0.587f * g + 0.114f * b, 0.0f, 255.0f)));
        if (y % 2 == 0) continue; // the lower right pixel of four gives the chroma
        const Lanes u = floor(clamp(-0.1687f * r - 0.3313f * g + 0.5f * b + 128, 0.0f, 255.0f));
        const Lanes v = floor(clamp(0.5f * r - 0.4187f * g - 0.0813f * b + 128, 0.0f, 255.0f));
        const LaneNumbers there = columns_there(1, in_shape, x);
        Lanes pairs;
        pairs.even = order.u_first ? select(u.even, u.odd, there.odd) : select(v.even, v.odd, there.odd);
        pairs.odd = order.u_first ? select(v.even, v.odd, there.odd) : select(u.even, u.odd, there.odd);
        store(out, out_shape, x, y / 2, 2 * batch + 1, pairs);
    }
}
