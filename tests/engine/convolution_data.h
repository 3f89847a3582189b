// Numbers for convolutions, and how their 8-bit layers round.
#pragma once

#include <algorithm>
#include <cmath>

#include "engine/layers/convolution.h"
#include "engine/one_layer.h"

namespace nyxe::engine::testing {

// Supplies repeatable test values and a small net to the engine's tests. Float layers are filled
// from a sine wave and byte layers from a multiplicative hash, so an index alone decides a value
// and a failing case comes back the same.
inline float wave(std::size_t i) { return std::sin(static_cast<float>(i) * 0.7f); }
inline std::uint8_t hash(std::size_t i) { return static_cast<std::uint8_t>(i * 2654435761u >> 13); }

inline constexpr int kInputZero = 37, kWeightZero = 120, kOutputZero = 90;

inline TensorForm with_zero(std::int32_t zero, std::uint32_t type = kU8) {
    TensorForm form;
    form.type = type;
    form.zero_point = zero;
    return form;
}

// Multiplies by multiplier / 2^shift and rounds halves up, so shift must be at least 1. With 5 <<
// 20 and 30 the factor is 5 / 1024: a sum of 1000 gives 4.88, rounds to 5 and becomes 95.
inline int scaled(std::int64_t sum, int multiplier, int shift) {
    return static_cast<int>(
        std::clamp<std::int64_t>(((sum * multiplier + (1ll << (shift - 1))) >> shift) + kOutputZero, 0, 255));
}

// A net of one 3 x 3 convolution on four channels, whose weights stand in this order.
inline Model convolution_model(std::uint32_t side, std::uint32_t channels, std::uint32_t order,
                               const std::vector<float>& weights) {
    NetWriter writer;
    const std::uint32_t from = writer.input({{1, 4, side, side, 1}}), to = writer.tensor();
    const std::uint32_t layer = writer.layer(KelN_OpType::Conv, {&from, 1}, {&to, 1});
    auto& conv = writer.parameters<KelN_ConvLayer>(layer);
    conv.channels = channels;
    conv.kernel_h = conv.kernel_w = 3;
    writer.constant(layer, {{static_cast<std::uint32_t>(weights.size()), 1, 1, 1, 1}, kF32, order}, weights.data());
    writer.output(to);
    return writer.finish();
}

} // namespace nyxe::engine::testing
