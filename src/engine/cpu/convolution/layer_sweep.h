// A convolution layer as a sweep.
#pragma once

#include "engine/cpu/convolution/sweep.h"
#include "engine/layers/convolution.h"

namespace nyxe::engine {

// What the layer's parameters and the shapes of its tensors say. False when they do not fit each other.
bool describe(const LayerCall& call, Sweep& sweep);

// What all kinds of convolutions share: the planes of the tensors, whose channels the groups divide.
void describe_planes(const LayerCall& call, std::uint32_t groups, Sweep& sweep);

// The windows in a plane, from a layer's parameters.
template <class ConvLayer> void describe_windows(const ConvLayer& conv, Sweep& sweep) {
    const auto number = [](std::uint32_t value) { return static_cast<int>(value); };
    sweep.top = conv.pad_top;
    sweep.left = conv.pad_left;
    sweep.stride_y = number(conv.stride_h);
    sweep.stride_x = number(conv.stride_w);
    sweep.taps =
        kernel_taps(number(conv.kernel_h), number(conv.kernel_w), number(conv.dilation_h), number(conv.dilation_w));
    sweep.kernel_size = number(conv.kernel_h * conv.kernel_w);
}

// Where a batch item of a tensor begins.
template <class T> T* batch_item(const KelN_Tensor& tensor, std::size_t item) {
    return reinterpret_cast<T*>(tensor.bound) + item * strides(tensor).batch;
}

// What a float layer does with its sums. False when it asks for what there is not, or lacks its slopes.
bool read_activation(const LayerCall& call, std::uint32_t code, FloatActivation& activation);

// Gives a sweep of bytes its transformed weights: as they are where that is faster, else the kernels as they were, with
// their zero point. Bias and input zero point must be set. `memory` has room for transformed_weights_size() bytes, and
// is used by the sweep. False: these numbers never were bytes.
bool take_transformed(const std::int16_t* stored, int inputs, std::byte* memory, ByteSweep& sweep, std::int32_t& zero);
std::uint64_t transformed_weights_size(const Sweep& sweep);

} // namespace nyxe::engine
