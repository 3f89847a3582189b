// Floats as bytes.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/writer/net_writer.h"
#include "netrun/quantise.h"

namespace nyxe::tools {

struct Scale {
    float step = 1;
    std::int32_t zero = 0;

    // 0 has to be exact, because pads and activations are made of it.
    explicit Scale(Range range);
    std::uint8_t operator()(double value) const;
};

// A constant of a layer of floats as it was before the writer put it in another order, and with the shape of then.
std::vector<float> plain_constant(const engine::LayerCall& call, std::uint32_t index, engine::TensorForm& form);

// The weights of a layer. The processor is fastest with a zero point of 128.
struct ByteWeights {
    static constexpr std::int32_t kZero = 128;

    engine::Shape shape;
    std::vector<std::uint8_t> values;
    std::vector<float> steps; // one for each output

    // `by_output`: outputs have steps of their own, else all have the same.
    ByteWeights(const engine::LayerCall& call, std::size_t outputs, bool by_output);
    std::int32_t sum(std::size_t output) const;
};

} // namespace nyxe::tools
