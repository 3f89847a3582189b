/*
 * Reads which activation a layer wants fused into its output, and applies the curves that need no
 * slopes.
 */
#include "engine/cpu/elementwise/activation.h"

#include "engine/core/log.h"

namespace nyxe::engine {

// The result is overwritten even when this fails, so it counts only after true.
bool FusedActivation::read(const LayerCall& call, std::uint32_t word, std::uint32_t channels, FusedActivation& result) {
    result = {static_cast<Activation>(word), nullptr};
    if (result.kind > Activation::kPReLU)
        return KELN_LOG("Error: Unsupported relu(%d).", static_cast<int>(word)), false;
    if (result.kind != Activation::kPReLU) return true;
    // The slopes are the last constant, asked for with one float a channel. Without constants the
    // pointer stays null and the call fails below.
    if (call.constants() > 0) result.slopes = call.constant_data<float>(call.constants() - 1, channels);
    if (result.slopes != nullptr) return true;
    const auto data = [](const KelN_Tensor& tensor) { return reinterpret_cast<const void*>(tensor.bound); };
    KELN_LOG("pfInpImgData: %p, pfOutImgData: %p, pfSlopeBuf: %p ", data(call.output()), data(call.output()), nullptr);
    return false;
}

std::uint32_t refuse_shapes(const OperatorCall& call) {
    const std::uint32_t *in = call.input().shape, *out = call.output().shape;
    return KELN_FAIL(
        kNetInvalid, "iInW: %u, iOutW: %u, iInH: %u, iOutH: %u, iInCh: %u, iOutCh: %u, iInPitch: %u, iOutPitch: %u",
        in[kW], out[kW], in[kH], out[kH], in[kC], out[kC], static_cast<std::uint32_t>(strides(call.input()).plane),
        static_cast<std::uint32_t>(strides(call.output()).plane));
}

void FusedActivation::apply_plain(const Grid<float>& data) const {
    // A view of the same memory, so each value is replaced by its own curve. Without an activation
    // neither line applies and the data stays as it is.
    const Grid<const float> in = data;
    if (kind == Activation::kReLU) map(data, relu, in);
    if (kind == Activation::kReLU6) map(data, relu6, in);
}

} // namespace nyxe::engine
