// What the operators say when they do not take a picture: callers look for these texts and codes, and each operator has
// its own.
#pragma once

#include "engine/core/operators.h"

namespace nyxe::engine {

// Whether the operator takes these types of element. kNetOk, or its code.
std::uint32_t check_types(const OperatorCall& call);

// The operator's code for a number of inputs, an order of colours or chroma, and a way to resize that it lacks.
std::uint32_t refuse_inputs(const LayerCall& call);
std::uint32_t refuse_order(const LayerCall& call, std::uint32_t order);
std::uint32_t refuse_mode(const LayerCall& call, std::uint32_t mode);

// For luma and chroma in two tensors that do not fit each other.
std::uint32_t refuse_pairs(const LayerCall& call);
std::uint32_t refuse_pair_layouts(const LayerCall& call);

} // namespace nyxe::engine
