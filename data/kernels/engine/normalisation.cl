// Normalisation by mean and deviation. A first kernel writes both for each set of elements, a second one applies them.
#include "tensor.clh"

#include "activation.clh"
#include "group.clh"

// A set is `planes` neighbouring planes, and a group of work items takes one set.
kernel void kernel_instance_norm_step0(Source in, Shape in_shape, global float* means, global float* factors,
                                       float epsilon, int planes) {
    local float shared[MOST_IN_GROUP];
    const int set = get_group_id(1);
    const int vectors = (in_shape.width + LANES - 1) / LANES;
    const int items = vectors * in_shape.height * planes;
    const float count = (float)in_shape.width * in_shape.height * planes;
    float mean = 0;
    for (int pass = 0; pass < 2; ++pass) {
        Lanes sum = 0;
        for (int i = get_local_id(0); i < items; i += get_local_size(0)) {
            const int x = i % vectors * LANES, row = i / vectors;
            const Lanes v = load(in, in_shape, x, row % in_shape.height, set * planes + row / in_shape.height) - mean;
            sum += select((Lanes)0, pass == 0 ? v : v * v, columns_there(1, in_shape, x));
        }
        const float average = group_sum(shared, sum_lanes(sum)) / count;
        if (pass == 0) {
            mean = average;
        } else if (get_local_id(0) == 0) {
            means[set] = mean;
            factors[set] = 1 / sqrt(average + epsilon);
        }
    }
}

INLINE Lanes normalised(Source in, Shape in_shape, int x, int y, int plane, int set, Constants means, Constants factors) {
    return (load(in, in_shape, x, y, plane) - means[set]) * factors[set];
}

// Layers may have no factors, or only such to multiply by.
INLINE Lanes scaled(Lanes v, int channel, Constants scales, Constants biases) {
    if (scales == 0) return v;
    return fma(v, (Lanes)scales[channel], (Lanes)(biases == 0 ? 0 : biases[channel]));
}

kernel void kernel_instance_norm_step1(Source in, Shape in_shape, Target out, Shape out_shape, Constants means,
                                       Constants factors, Constants scales, Constants biases, Constants slopes,
                                       int planes, Activation activation) {
    HERE;
    const int channel = channel_of(in_shape, plane);
    Lanes v = normalised(in, in_shape, x, y, plane, plane / planes, means, factors);
    v = scaled(v, channel, scales, biases);
    store(out, out_shape, x, y, plane, activate(activation, slopes, channel, v));
}

// The same, then times the second and plus the third input.
kernel void kernel_mad_in(Source in, Shape in_shape, Source factor, Shape factor_shape, Source summand,
                          Shape summand_shape, Target out, Shape out_shape, Constants means, Constants factors,
                          Constants scales, Constants biases, int planes) {
    HERE;
    const int channel = channel_of(in_shape, plane);
    const Lanes v = scaled(normalised(in, in_shape, x, y, plane, plane / planes, means, factors), channel, scales, biases);
    store(out, out_shape, x, y, plane,
          fma(v, load(factor, factor_shape, x, y, plane), load(summand, summand_shape, x, y, plane)));
}

// A set is a row.
kernel void kernel_layer_norm_w_step0(Source in, Shape in_shape, global float* means, global float* factors,
                                      float epsilon) {
    const int y = get_global_id(0), plane = get_global_id(1);
    float mean = 0;
    for (int pass = 0; pass < 2; ++pass) {
        Lanes sum = 0;
        for (int x = 0; x < in_shape.width; x += LANES) {
            const Lanes v = load(in, in_shape, x, y, plane) - mean;
            sum += select((Lanes)0, pass == 0 ? v : v * v, columns_there(1, in_shape, x));
        }
        const float average = sum_lanes(sum) / in_shape.width;
        if (pass == 0) {
            mean = average;
        } else {
            means[plane * in_shape.height + y] = mean;
            factors[plane * in_shape.height + y] = 1 / sqrt(average + epsilon);
        }
    }
}

kernel void kernel_layer_norm_w_step1(Source in, Shape in_shape, Target out, Shape out_shape, Constants means,
                                      Constants factors, Constants scales, Constants biases) {
    HERE;
    const int channel = channel_of(in_shape, plane);
    Lanes v = normalised(in, in_shape, x, y, plane, plane * in_shape.height + y, means, factors);
    v = scaled(v, channel, scales, biases);
    store(out, out_shape, x, y, plane, v);
}
