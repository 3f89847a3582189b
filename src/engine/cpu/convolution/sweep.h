// The arithmetic behind every convolution: a window sweeps over the input planes, and each output value is the sum of
// the window's values times the weights of its channel. Convolutions of two and three dimensions, transposed ones and
// matrix products all come down to it.
//
// A strip of input rows is copied into scratch memory, borders and all, so that the inner loop takes whole vectors from
// it without a test. Its lanes are neighbouring positions; a value of the strip serves several output channels at once.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nyxe::engine {

// What stands at places outside of the input, numbered as in convolution layers.
enum class Border : std::uint8_t { kConstant, kReflect, kSymmetric, kReplicate };

// Where a place outside of the input takes its value from; -1: the border's own value.
int border_index(int index, int size, Border border);

// The taps of a window: a grid over the input, and where the weight of each one stands in the kernel.
struct TapGrid {
    int rows, columns;
    int row_step, column_step; // in the input
    int first_weight, weight_row_step, weight_column_step;
};

inline TapGrid kernel_taps(int height, int width, int dilation_y = 1, int dilation_x = 1) {
    return {height, width, dilation_y, dilation_x, 0, width, 1};
}

// Where the weights of each output channel stand. The first `grouped` channels lie in groups of four, side by side for
// each input channel and tap; the others follow, each in one piece.
template <class T> struct WeightRows {
    const T* data;
    int grouped;
    std::ptrdiff_t group_size, single_size;
    std::ptrdiff_t kernel_step = 0; // from one input channel's kernel to the next; 0: they follow each other
};

struct Sweep {
    int groups = 1;
    int channels; // input and output channels of one group
    int out_channels;

    int height, width;
    std::ptrdiff_t row_step, channel_step; // in elements

    // Windows of three dimensions: each input channel has several slices, and a kernel for each. A slice of -1 is
    // border.
    int slices = 1;
    const int* slice_index = nullptr;
    std::ptrdiff_t slice_step = 0;

    Border border = Border::kConstant;
    int top = 0, left = 0; // how far the first window begins outside of the input
    int stride_y = 1, stride_x = 1;
    TapGrid taps;
    int kernel_size; // weights of one kernel

    int out_height, out_width;
    std::ptrdiff_t out_row_step, out_channel_step;
    int out_column_step = 1;
    // Pairs of output columns that take the same input: the channels count twice, and the weights of the second column
    // lie this far behind those of the first one.
    int pair_weight = 0;

    // Kernels of three values along each axis, at a stride of one, whose weights were transformed: see weight_orders.h.
    // In three dimensions two slices of outputs, this far apart, are made from four of the input; 0: only the first.
    bool transformed = false;
    std::ptrdiff_t out_slice_step = 0;
};

// 0 none, 1 not below 0, 2 not above `top` either, 3 negative values times the channel's slope. NaN stays NaN.
struct FloatActivation {
    int code = 0;
    float top = 3.402823466e+38F;
    const float* slopes = nullptr;
};

struct FloatSweep : Sweep {
    const float* in;
    float border_value = 0;
    WeightRows<float> weights;
    const float* bias = nullptr;
    FloatActivation activation;
    float* out;
};

// Sums are exact in 32 bits that wrap. Out comes (sum * multiplier + 2^(shift - 1)) >> shift, plus the output's zero
// point, within 0 to 255.
struct OutputScale {
    const std::int32_t* multipliers;
    const std::uint32_t* shifts; // up to 63; 0 neither shifts nor rounds
    const std::int32_t* weight_zeros;
    bool per_channel = false; // one value for each output channel, else the first serves all
    std::uint8_t out_zero = 0;
};

struct ByteSweep : Sweep {
    const std::uint8_t* in;
    std::uint8_t border_value = 0;
    int in_zero = 0; // subtracted from the input, border included
    WeightRows<std::uint8_t> weights;
    const std::int32_t* pairs = nullptr; // transformed weights instead
    const std::int32_t* bias = nullptr;
    OutputScale out_scale;
    std::uint8_t* out;
};

// Whether the sizes are ones that the loops can count. Models come from files.
bool countable(const Sweep& sweep);

// The scratch memory that a sweep needs, on any processor.
std::size_t float_scratch(const Sweep& sweep);
std::size_t byte_scratch(const Sweep& sweep);

void run(const FloatSweep& sweep, std::byte* scratch);
void run(const ByteSweep& sweep, std::byte* scratch);

// Whether this processor sums bytes faster with transformed kernels, and the sums stay within 32 bits.
bool transforms_bytes(const Sweep& sweep);

} // namespace nyxe::engine
