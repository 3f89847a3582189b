// Boxes of detectors, and how two pictures' features match.
#include "tensor.clh"

// Boxes come place by place; each is four elements of a column, and its variances are those of the next channel.
kernel void kernel_priorbox(Constants smallest, Constants largest, Constants ratios, Target out, Shape out_shape,
                            Priors how) {
    const int item = get_global_id(0), place = item / how.smallest, size = item % how.smallest;
    const float middle_x = (place % how.width + how.offset) * how.step_width;
    const float middle_y = (place / how.width + how.offset) * how.step_height;
    int others = 0;
    for (int r = 0; r < how.ratios; ++r) others += fabs(ratios[r] - 1) >= 1e-6f;
    const int boxes = 1 + (how.largest > 0) + others;
    int row = item * boxes * 4;
    for (int i = -2; i < how.ratios; ++i) {
        if ((i == -1 && how.largest == 0) || (i >= 0 && fabs(ratios[i] - 1) < 1e-6f)) continue;
        const float side = i == -1 ? sqrt(smallest[size] * largest[size]) : smallest[size];
        const float stretch = i < 0 ? 1 : sqrt(ratios[i]);
        const float x = side * stretch / 2, y = side / stretch / 2;
        const float corners[4] = {(middle_x - x) / how.image_width, (middle_y - y) / how.image_height,
                                  (middle_x + x) / how.image_width, (middle_y + y) / how.image_height};
        for (int k = 0; k < 4; ++k, ++row) {
            store(out, out_shape, 0, row, 0, how.clipped ? clamp(corners[k], 0.0f, 1.0f) : corners[k]);
            store(out, out_shape, 0, row, 1, how.variances[k]);
        }
    }
}

// Channel d is the mean product of the first features and those of the second that lie d steps to the left.
kernel void kernel_cost_volume(Source first, Shape first_shape, Source second, Shape second_shape, Target out,
                               Shape out_shape, int step) {
    HERE;
    const int shift = plane % out_shape.channels * step, from = plane / out_shape.channels * first_shape.channels;
    const LaneNumbers there = columns_there(1, second_shape, x - shift);
    Lanes sum = 0;
    if (x - shift > -LANES)
        for (int c = 0; c < first_shape.channels; ++c)
            sum += load(first, first_shape, x, y, from + c) *
                   load_there(there, 1, second, second_shape, spot(second, second_shape, x - shift, y, from + c));
    store(out, out_shape, x, y, plane, select((Lanes)0, sum / first_shape.channels, there));
}

// Each channel times a factor and plus a bias; channels in groups of `each` share them.
kernel void kernel_gman(Source in, Shape in_shape, Target out, Shape out_shape, Constants factors, Constants biases,
                        int each) {
    HERE;
    const int group = channel_of(in_shape, plane) / max(each, 1);
    store(out, out_shape, x, y, plane, fma(load(in, in_shape, x, y, plane), factors[group], biases[group]));
}
