// Sums of products along an axis: fully connected layers and products of matrices.
#include "tensor.clh"

#include "activation.clh"
#include "group.clh"

// The whole input, tightly packed, becomes one element for each output channel. A group of work items makes several
// channels of several batches, so that it uses what it reads more than once.
kernel void kernel_inner_product_axis_chw(Constants in, int length, Target out, Shape out_shape, Weights weights,
                                          Constants biases, Constants slopes, Activation activation) {
    local float shared[MOST_IN_GROUP];
    const int channel = get_group_id(1) * PRODUCT_OUTPUTS, batch = get_group_id(2) * PRODUCT_BATCHES;
    Lanes sum[PRODUCT_OUTPUTS][PRODUCT_BATCHES];
    EACH(o, PRODUCT_OUTPUTS) EACH(b, PRODUCT_BATCHES) sum[o][b] = 0;
    for (int i = get_local_id(0) * LANES; i < length; i += get_local_size(0) * LANES) {
        const LaneNumbers there = i + LANE_NUMBERS < length;
        Lanes values[PRODUCT_BATCHES];
        EACH(b, PRODUCT_BATCHES)
        values[b] =
            select((Lanes)0, READ_FLOATS(LANES, in + (long)min(batch + b, out_shape.batches - 1) * length + i), there);
        EACH(o, PRODUCT_OUTPUTS) {
            const WeightSpot weight = weight_spot(weights, (long)min(channel + o, out_shape.channels - 1) * length);
            const Lanes factors = select((Lanes)0, weights_from(weights, weight + i), there);
            EACH(b, PRODUCT_BATCHES) sum[o][b] = fma(values[b], factors, sum[o][b]);
        }
    }
    float own[PRODUCT_OUTPUTS * PRODUCT_BATCHES];
    EACH(o, PRODUCT_OUTPUTS) EACH(b, PRODUCT_BATCHES) own[o * PRODUCT_BATCHES + b] = sum_lanes(sum[o][b]);
    for (int i = 0; i < PRODUCT_OUTPUTS * PRODUCT_BATCHES; ++i) {
        const int o = channel + i / PRODUCT_BATCHES, b = batch + i % PRODUCT_BATCHES;
        const float all = group_sum(shared, own[i]);
        if (get_local_id(0) == 0 && o < out_shape.channels && b < out_shape.batches)
            store(out, out_shape, 0, 0, b * out_shape.channels + o,
                  activate(activation, slopes, o, all + bias_of(biases, o)));
    }
}

// Each place of the planes on its own.
kernel void kernel_inner_product_axis_c(Source in, Shape in_shape, Target out, Shape out_shape, Constants weights,
                                        Constants biases, Constants slopes, Activation activation) {
    HERE;
    const int channel = plane % out_shape.channels, first = plane / out_shape.channels * in_shape.channels;
    Lanes sum = bias_of(biases, channel);
    for (int c = 0; c < in_shape.channels; ++c)
        sum = fma(load(in, in_shape, x, y, first + c), (Lanes)weights[(long)channel * in_shape.channels + c], sum);
    store(out, out_shape, x, y, plane, activate(activation, slopes, channel, sum));
}

// Each row on its own.
kernel void kernel_inner_product_axis_w(Source in, Shape in_shape, Target out, Shape out_shape, Weights weights,
                                        Constants biases, Constants slopes, Activation activation) {
    HERE;
    Lanes sum[LANES];
    for (int i = 0; i < LANES; ++i) sum[i] = 0;
    for (int k = 0; k < in_shape.width; k += LANES) {
        // What lies behind the last weight may be no number at all: 0 times that is none either.
        const LaneNumbers there = columns_there(1, in_shape, k);
        const Lanes v = select((Lanes)0, load(in, in_shape, k, y, plane), there);
        EACH(i, LANES) {
            const WeightSpot spot = weight_spot(weights, (long)min(x + i, out_shape.width - 1) * in_shape.width + k);
            sum[i] = fma(v, select((Lanes)0, weights_from(weights, spot), there), sum[i]);
        }
    }
#define TOTAL(i) (sum_lanes(sum[i]) + bias_of(biases, min(x + i, out_shape.width - 1)))
    store(out, out_shape, x, y, plane,
          activate(activation, slopes, channel_of(out_shape, plane), EACH_LANE(Lanes, TOTAL)));
}

// Each plane is a matrix. MATMUL_ROWS rows of the result share what is read of the second one.
__attribute__((noinline)) void multiply(int x, int y, int plane, Source first, Shape first_shape, Source second,
                                        Shape second_shape, Target out, Shape out_shape, Constants slopes,
                                        Activation activation) {
    const int batch = plane / out_shape.channels, channel = plane % out_shape.channels;
    const int a = min(batch, first_shape.batches - 1) * first_shape.channels + min(channel, first_shape.channels - 1);
    const int b =
        min(batch, second_shape.batches - 1) * second_shape.channels + min(channel, second_shape.channels - 1);
    Lanes sum[MATMUL_ROWS];
    EACH(r, MATMUL_ROWS) sum[r] = 0;
    for (int k = 0; k < first_shape.width; ++k) {
        const Lanes v = load(second, second_shape, x, k, b);
        EACH(r, MATMUL_ROWS)
        sum[r] = fma(v, (Lanes)load1(first, first_shape, k, min(y + r, first_shape.height - 1), a), sum[r]);
    }
    EACH(r, MATMUL_ROWS)
    if (y + r < out_shape.height) store(out, out_shape, x, y + r, plane, activate(activation, slopes, channel, sum[r]));
}

kernel void kernel_matmul_axis_w(Source first, Shape first_shape, Source second, Shape second_shape, Target out,
                                 Shape out_shape, Constants slopes, Activation activation) {
    multiply(get_global_id(0) * LANES, get_global_id(1) * MATMUL_ROWS, get_global_id(2), first, first_shape, second,
             second_shape, out, out_shape, slopes, activation);
}

// The first operand is a vector along the channels; the product lies along the row.
kernel void kernel_matmul_axis_c(Source first, Shape first_shape, Source second, Shape second_shape, Target out,
                                 Shape out_shape, Constants slopes, Activation activation) {
    HERE;
    Lanes sum = 0;
    for (int k = 0; k < first_shape.channels; ++k)
        sum = fma(load(second, second_shape, x, k, 0),
                  (Lanes)load1(first, first_shape, 0, 0, plane * first_shape.channels + k), sum);
    store(out, out_shape, x, y, plane, activate(activation, slopes, 0, sum));
}
