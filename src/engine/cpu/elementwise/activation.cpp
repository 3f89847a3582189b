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

std::uint32_t mf_KelN_Neon_Relu_For_NonReluOp_FL(float* data, const float* slopes, std::int32_t channels,
                                                 std::int32_t height, std::int32_t width, std::int32_t plane,
                                                 std::int32_t code) {
    const FusedActivation activation{static_cast<Activation>(code), slopes};
    if (data == nullptr || code < 1 || activation.kind > Activation::kPReLU ||
        (activation.kind == Activation::kPReLU && slopes == nullptr))
        return kNetInvalid;
    const Grid<float> grid{data, {1, channels, 1, height, width}, {0, plane, plane, width, 1}};
    activation.apply(grid, [](const auto& whole) { return whole; });
    return kNetOk;
}

} // namespace nyxe::engine
