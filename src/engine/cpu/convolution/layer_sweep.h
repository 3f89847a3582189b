// A convolution layer as a sweep.
#pragma once

#include "engine/cpu/convolution/sweep.h"
#include "engine/layers/convolution.h"

namespace nyxe::engine {

// What the layer's parameters and the shapes of its tensors say. False when they do not fit each other.
bool describe(const LayerCall& call, Sweep& sweep);

// Where a batch item of a tensor begins.
template <class T> T* batch_item(const KelN_Tensor& tensor, std::size_t item) {
    return reinterpret_cast<T*>(tensor.bound) + item * strides(tensor).batch;
}

// What a float layer does with its sums. False when it asks for what there is not, or lacks its slopes.
bool read_activation(const LayerCall& call, std::uint32_t code, FloatActivation& activation);

} // namespace nyxe::engine
