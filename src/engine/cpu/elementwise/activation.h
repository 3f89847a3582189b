// Activations that other operators apply to their own float output, and the curves behind them.
#pragma once

#include <cstdint>

#include "engine/core/grid.h"
#include "engine/core/operators.h"

namespace nyxe::engine {

enum class Activation : std::uint32_t { kNone = 0, kReLU = 1, kReLU6 = 2, kPReLU = 3 };

// Values that are not a number stay so, and a negative zero becomes positive.
inline constexpr auto relu = [](float x) { return x <= 0.0f ? 0.0f : x; };
inline constexpr auto relu6 = [](float x) { return x >= 6.0f ? 6.0f : relu(x); };
inline constexpr auto prelu = [](float x, float slope) { return x <= 0.0f ? x * slope : x; };

// For an input and an output of different shapes.
std::uint32_t refuse_shapes(const OperatorCall& call);

// What a layer's activation word and, for PReLU, its last constant ask for.
struct FusedActivation {
    Activation kind = Activation::kNone;
    const float* slopes = nullptr; // one a channel

    // False when the layer has an unknown word, or no slope for every channel.
    static bool read(const LayerCall& call, std::uint32_t word, std::uint32_t channels, FusedActivation& result);

    // In place, on a part of the output. `part` cuts the same part out of any grid with the extents of the whole.
    template <class Part> void apply(const Grid<float>& whole, const Part& part) const {
        const Grid<float> data = part(whole);
        if (kind == Activation::kPReLU)
            return map(data, prelu, Grid<const float>(data), part(per_channel(slopes, whole.extent)));
        apply_plain(data);
    }

private:
    void apply_plain(const Grid<float>& data) const;
};

} // namespace nyxe::engine
