// Functions of one element each.
#include "tensor.clh"

#include "activation.clh"

#define UNARY(name, result)                                                                                            \
    kernel void kernel_##name(Source in, Shape in_shape, Target out, Shape out_shape) {                                \
        HERE;                                                                                                          \
        const Lanes v = load(in, in_shape, x, y, plane);                                                               \
        store(out, out_shape, x, y, plane, result);                                                                    \
    }

UNARY(sigmoid, 1 / (1 + exp(-v)))
UNARY(tanh, 1 - 2 / (exp(2 * v) + 1))
UNARY(softplus, fmax(v, 0) + log(1 + exp(-fabs(v))))
UNARY(hardswish, v* fmin(fmax(v + 3, 0), 6) / 6)

kernel void kernel_elu(Source in, Shape in_shape, Target out, Shape out_shape, float alpha) {
    HERE;
    const Lanes v = load(in, in_shape, x, y, plane);
    store(out, out_shape, x, y, plane, select(alpha * (exp(v) - 1), v, v > 0));
}

// Comparisons leave what is no number alone.
kernel void kernel_hardsigmoid(Source in, Shape in_shape, Target out, Shape out_shape, float slope, float offset) {
    HERE;
    const Lanes v = load(in, in_shape, x, y, plane) * slope + offset;
    const Lanes below = select(v, (Lanes)1, v > 1);
    store(out, out_shape, x, y, plane, select(below, (Lanes)0, below < 0));
}

// Slopes are one a channel, or one for all, or none at all: then 0. Nothing goes above the bound.
kernel void kernel_relu(Source in, Shape in_shape, Target out, Shape out_shape, Constants slopes, int slope_count,
                        float bound) {
    HERE;
    const Lanes v = load(in, in_shape, x, y, plane);
    const Lanes below = slope_count == 0 ? 0 : v * slopes[slope_count == 1 ? 0 : channel_of(out_shape, plane)];
    store(out, out_shape, x, y, plane, bend(v, below, bound));
}

kernel void kernel_clamp(Source in, Shape in_shape, Target out, Shape out_shape, Constants upper, Constants lower) {
    HERE;
    const int channel = channel_of(out_shape, plane);
    const Lanes v = load(in, in_shape, x, y, plane);
    const Lanes below = select(v, (Lanes)upper[channel], v > upper[channel]);
    store(out, out_shape, x, y, plane, select(below, (Lanes)lower[channel], below < lower[channel]));
}

// Factors and biases stand for each channel, or for each element, one after the other.
kernel void kernel_scale(Source in, Shape in_shape, Target out, Shape out_shape, Constants factors, Constants biases,
                         Constants slopes, int for_elements, Activation activation) {
    HERE;
    const int channel = channel_of(out_shape, plane);
    const Lanes v = load(in, in_shape, x, y, plane);
    Lanes factor = factors[for_elements ? 0 : channel], bias = bias_of(biases, for_elements ? 0 : channel);
    if (for_elements) {
        const long first = ((long)plane * out_shape.height + y) * out_shape.width + x;
        factor = READ_FLOATS(LANES, factors + first);
        if (biases != 0) bias = READ_FLOATS(LANES, biases + first);
    }
    store(out, out_shape, x, y, plane, activate(activation, slopes, channel, fma(v, factor, bias)));
}

kernel void kernel_equal_select(Source in, Shape in_shape, Source other, Shape other_shape, Target out,
                                Shape out_shape) {
    HERE;
    const Lanes v = load(in, in_shape, x, y, plane);
    store(out, out_shape, x, y, plane, select((Lanes)0, v, v == load(other, other_shape, x, y, plane)));
}

kernel void kernel_math_function(Source in, Shape in_shape, Target out, Shape out_shape, int function,
                                 float parameter) {
    HERE;
    // Some devices compute a vector one way or the other depending on its largest element, so none may be left to
    // chance.
    Lanes v = select((Lanes)1, load(in, in_shape, x, y, plane), columns_there(1, in_shape, x));
    switch (function) {
    case MATH_ABS: v = fabs(v); break;
    case MATH_SQRT: v = sqrt(v); break;
    case MATH_RSQRT: v = rsqrt(v); break;
    case MATH_SQUARE: v = v * v; break;
    case MATH_EXP: v = exp(v); break;
    case MATH_POWER: v = pow(v, (Lanes)parameter); break;
    case MATH_RECIPROCAL: v = 1 / v; break;
    case MATH_LOG: v = log(v); break;
    case MATH_SIN: v = sin(v); break;
    case MATH_COS: v = cos(v); break;
    case MATH_FLOOR: v = floor(v); break;
    case MATH_CEIL: v = ceil(v); break;
    case MATH_ROUND: v = rint(v); break;
    }
    store(out, out_shape, x, y, plane, v);
}
