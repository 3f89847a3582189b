#include "engine/cpu/elementwise/activation.h"

namespace nyxe::engine {

bool FusedActivation::read(const LayerCall& call, std::uint32_t word, std::uint32_t channels, FusedActivation& result) {
    result = {static_cast<Activation>(word), nullptr};
    if (result.kind != Activation::kPReLU) return result.kind <= Activation::kPReLU;
    if (call.constants() > 0) result.slopes = call.constant_data<float>(call.constants() - 1, channels);
    return result.slopes != nullptr;
}

void FusedActivation::apply_plain(const Grid<float>& data) const {
    const Grid<const float> in = data;
    if (kind == Activation::kReLU) map(data, relu, in);
    if (kind == Activation::kReLU6) map(data, relu6, in);
}

} // namespace nyxe::engine
