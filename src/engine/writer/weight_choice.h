// Which of the orders a layer's weights should have.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/core/operators.h"

namespace nyxe::engine {

// The order in which the processor convolves fastest; kPlanar: as they are.
std::uint32_t fastest_order(const LayerCall& call);

// Plain weights in that order. `weights` are as many as the layer's constant says, of its type.
std::vector<std::uint8_t> arrange(const LayerCall& call, std::uint32_t order, const std::vector<std::uint8_t>& weights);

// Bytes of the one scratch tensor that the net's cached convolutions share; 0: it has none.
std::uint64_t shared_scratch(KelN_Net& net);

// A convolution that is quantised by channel has its multipliers and shifts behind the bias. Its environment says so.
void name_factors(const LayerCall& call);

} // namespace nyxe::engine
