// Convolutions with kernels of three by three in fewer products: tiles of six by six inputs become 36 coefficients,
// which are multiplied with the kernels' own and give four by four outputs. Coefficients lie in buffers, all of one
// number together: kernels[number][output][input], tiles[number][channel][tile].
#include "tensor.clh"

#include "activation.clh"

constant float kKernel[6][3] = {{0.25f, 0, 0},
                                {-1.0f / 6, -1.0f / 6, -1.0f / 6},
                                {-1.0f / 6, 1.0f / 6, -1.0f / 6},
                                {1.0f / 24, 1.0f / 12, 1.0f / 6},
                                {1.0f / 24, -1.0f / 12, 1.0f / 6},
                                {0, 0, 1}};
constant float kOutput[4][6] = {{1, 1, 1, 1, 1, 0}, {0, 1, -1, 2, -2, 0}, {0, 1, 1, 4, 4, 0}, {0, 1, -1, 8, -8, 1}};

kernel void kernel_winograd_4x4_3x3_step0(Constants weights, global float* kernels, int inputs, int outputs) {
    const int input = get_global_id(0), output = get_global_id(1);
    Constants weight = weights + (output * inputs + input) * 9;
    float half_way[6][3];
    EACH(i, 6)
    EACH(j, 3) half_way[i][j] =
        kKernel[i][0] * weight[j] + kKernel[i][1] * weight[3 + j] + kKernel[i][2] * weight[6 + j];
    EACH(i, 6)
    EACH(j, 6) kernels[((i * 6 + j) * outputs + output) * inputs + input] =
        kKernel[j][0] * half_way[i][0] + kKernel[j][1] * half_way[i][1] + kKernel[j][2] * half_way[i][2];
}

// Six values in a row or a column, transformed.
#define TRANSFORM(out, in)                                                                                             \
    out(0) = 4 * in(0) - 5 * in(2) + in(4);                                                                            \
    out(1) = in(3) + in(4) - 4 * (in(1) + in(2));                                                                      \
    out(2) = in(4) - in(3) + 4 * (in(1) - in(2));                                                                      \
    out(3) = in(4) - in(2) + 2 * (in(3) - in(1));                                                                      \
    out(4) = in(4) - in(2) - 2 * (in(3) - in(1));                                                                      \
    out(5) = 4 * in(1) - 5 * in(3) + in(5);

// Zeros surround the input. A work item transforms as many tiles of a row as there are lanes.
kernel void kernel_winograd_4x4_3x3_step1(Source in, Shape in_shape, global float* tiles, int left, int top, int across,
                                          int count, int channel0) {
    const int first = get_global_id(0) * LANES, y = get_global_id(1) * 4 - top;
    const int channel = get_global_id(2), channels = get_global_size(2);
    const int x = first * 4 - left;
    Lanes half_way[6][6];
    EACH(j, 6) {
        const LaneNumbers there = columns_there(4, in_shape, x + j);
        Lanes column[6];
        EACH(i, 6)
        column[i] = y + i < 0 || y + i >= in_shape.height
                        ? 0
                        : load_there(there, 4, in, in_shape, spot(in, in_shape, x + j, y + i, channel0 + channel));
#define COLUMN(i) column[i]
#define HALF_WAY(i) half_way[i][j]
        TRANSFORM(HALF_WAY, COLUMN)
    }
    global float* target = tiles + (long)channel * count + get_global_id(1) * across + first;
    EACH(i, 6) {
        Lanes row[6];
#define ROW(j) half_way[i][j]
#define COEFFICIENT(j) row[j]
        TRANSFORM(COEFFICIENT, ROW)
        for (int j = 0; j < 6; ++j, target += (long)channels * count) {
            if (first + LANES <= across) {
                WRITE_FLOATS(LANES, row[j], target);
                continue;
            }
            float one[LANES];
            GLUE(vstore, LANES)(row[j], 0, one);
            for (int t = 0; first + t < across; ++t) target[t] = one[t];
        }
    }
}

__attribute__((noinline)) void multiply(int tile, int output, int number, global const float* tiles,
                                        global const float* kernels, global float* products, int inputs, int outputs,
                                        int count) {
    Lanes sum[WINOGRAD_OUTPUTS];
    EACH(o, WINOGRAD_OUTPUTS) sum[o] = 0;
    global const float* from = tiles + (long)number * inputs * count + tile;
    global const float* kernel_ = kernels + (long)(number * outputs + output) * inputs;
    for (int c = 0; c < inputs; ++c, from += count) {
        const Lanes v = READ_FLOATS(LANES, from);
        EACH(o, WINOGRAD_OUTPUTS) sum[o] = fma(v, (Lanes)kernel_[o * inputs + c], sum[o]);
    }
    EACH(o, WINOGRAD_OUTPUTS)
    if (output + o < outputs)
        WRITE_FLOATS(LANES, sum[o], products + ((long)number * outputs + output + o) * count + tile);
}

// `count` is a multiple of LANES.
kernel void kernel_winograd_4x4_3x3_step2(global const float* tiles, global const float* kernels,
                                          global float* products, int inputs, int outputs, int count) {
    multiply(get_global_id(0) * LANES, get_global_id(1) * WINOGRAD_OUTPUTS, get_global_id(2), tiles, kernels, products,
             inputs, outputs, count);
}

// Four tiles side by side make up to sixteen columns: as many as there are lanes.
kernel void kernel_winograd_4x4_3x3_step3(global const float* products, Target out, Shape out_shape, Constants biases,
                                          Constants slopes, int channel0, int across, int count,
                                          Activation activation) {
    const int x = get_global_id(0) * LANES, y = get_global_id(1) * 4, channel = get_global_id(2);
    float rows[4][LANES];
    for (int t = 0; t < LANES / 4; ++t) {
        const int tile = y / 4 * across + min(x / 4 + t, across - 1);
        float part[6][6], half_way[4][6];
        EACH(i, 6) EACH(j, 6) part[i][j] = products[((i * 6 + j) * out_shape.channels + channel) * count + tile];
        EACH(i, 4) EACH(j, 6) {
            float sum = 0;
            EACH(k, 6) sum += kOutput[i][k] * part[k][j];
            half_way[i][j] = sum;
        }
        EACH(i, 4) EACH(j, 4) {
            float sum = bias_of(biases, channel);
            EACH(k, 6) sum += kOutput[j][k] * half_way[i][k];
            rows[i][t * 4 + j] = sum;
        }
    }
    for (int i = 0; i < 4 && y + i < out_shape.height; ++i) {
#define TAKEN(j) rows[i][j]
        store(out, out_shape, x, y + i, channel0 + channel,
              activate(activation, slopes, channel, EACH_LANE(Lanes, TAKEN)));
    }
}
