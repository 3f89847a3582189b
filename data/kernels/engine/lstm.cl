// A layer with memory. The rows of its input are moments; a row of its output is the state after one. Its gates are
// input, output, forget and cell, in this order, one after the other in the weights.
#include "tensor.clh"

// What the input adds to the gates, for all moments.
kernel void kernel_lstm_step0(Source in, Shape in_shape, global float* gates, Constants weights, Constants biases,
                              int units) {
    const int gate = get_global_id(0), moment = get_global_id(1), batch = get_global_id(2);
    float sum = biases[gate];
    for (int i = 0; i < in_shape.width; ++i)
        sum = fma(load1(in, in_shape, i, moment, batch), weights[gate * in_shape.width + i], sum);
    gates[(batch * in_shape.height + moment) * 4 * units + gate] = sum;
}

// What the state before adds.
kernel void kernel_lstm_step1(global float* gates, global const float* state, Constants weights, int units, int moments,
                              int moment) {
    const int gate = get_global_id(0), batch = get_global_id(2);
    float sum = 0;
    for (int i = 0; i < units; ++i) sum = fma(state[batch * units + i], weights[gate * units + i], sum);
    gates[(batch * moments + moment) * 4 * units + gate] += sum;
}

float gate_of(float v) { return 1 / (1 + exp(-v)); }
float bounded(float v) { return 1 - 2 / (exp(2 * v) + 1); }

// The new state, for LANES units.
kernel void kernel_lstm_step2(global const float* gates, global float* state, global float* cells, Target out,
                              Shape out_shape, int moment) {
    const int x = get_global_id(0) * LANES, batch = get_global_id(2), units = out_shape.width;
    global const float* gate = gates + (batch * out_shape.height + moment) * 4 * units;
    float one[LANES];
    for (int i = 0; i < LANES; ++i) {
        const int unit = min(x + i, units - 1), at = batch * units + unit;
        const float before = moment > 0 ? cells[at] : 0;
        const float cell =
            gate_of(gate[2 * units + unit]) * before + gate_of(gate[unit]) * bounded(gate[3 * units + unit]);
        one[i] = gate_of(gate[units + unit]) * bounded(cell);
        if (x + i >= units) continue;
        cells[at] = cell;
        state[at] = one[i];
    }
#define TAKEN(i) one[i]
    store(out, out_shape, x, moment, batch, EACH_LANE(Lanes, TAKEN));
}
