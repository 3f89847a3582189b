// One of several tensors, written at its place in a longer one.
#include "tensor.clh"

#include "activation.clh"

// The first operand begins at `channel`, `row` and `batch` of the output.
kernel void kernel_concat_common(Source in, Shape in_shape, Target out, Shape out_shape, Constants slopes, int channel,
                                 int row, int batch, Activation activation) {
    HERE;
    const int own = plane / in_shape.depth;
    const int to = own % in_shape.channels + channel;
    const int target =
        ((own / in_shape.channels + batch) * out_shape.channels + to) * out_shape.depth + plane % in_shape.depth;
    store(out, out_shape, x, y + row, target, activate(activation, slopes, to, load(in, in_shape, x, y, plane)));
}

// Along rows the tensor begins at `column`; to the left of it stands what earlier ones left.
kernel void kernel_concat_axis_w(Source in, Shape in_shape, Source before, Shape before_shape, Target out,
                                 Shape out_shape, Constants slopes, int column, Activation activation) {
    HERE;
    const int channel = channel_of(out_shape, plane);
#define OWN(i) load1(in, in_shape, clamp(x + i - column, 0, in_shape.width - 1), y, plane)
    const Lanes own = activate(activation, slopes, channel, EACH_LANE(Lanes, OWN));
    store(out, out_shape, x, y, plane, select(own, load(before, before_shape, x, y, plane), x + LANE_NUMBERS < column));
}

// Channels of two tensors in turn. `step` and `offset` say which ones of the output come from this tensor.
kernel void kernel_shuffle_channel_concat(Source in, Shape in_shape, Target out, Shape out_shape, Constants slopes,
                                          int step, int offset, Activation activation) {
    HERE;
    const int channel = plane % in_shape.channels * step + offset, batch = plane / in_shape.channels;
    store(out, out_shape, x, y, batch * out_shape.channels + channel,
          activate(activation, slopes, channel, load(in, in_shape, x, y, plane)));
}
