// Brings the weights of convolutions into the orders that a model image can hold.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/cpu/convolution/weight_orders.h"

namespace nyxe::engine {

// Plain weights stand as [output][input of the group][taps].
struct WeightShape {
    int groups, outputs, inputs; // of one group
    int taps;
};

std::vector<float> pack_weights(KelN_WeightOrder order, const WeightShape& shape, const float* weights);
// Lanes without a channel get the zero point.
std::vector<std::uint8_t> pack_weights(KelN_WeightOrder order, const WeightShape& shape, const std::uint8_t* weights,
                                       std::uint8_t zero);
// For kTransformedBlocks and kTransformedBlocks3D.
std::vector<std::int16_t> transform_weights(const WeightShape& shape, const std::uint8_t* weights, std::uint8_t zero);

} // namespace nyxe::engine
