#include <cstring>

#include "engine/core/log.h"
#include "engine/cpu/convolution/convolution.h"
#include "engine/cpu/convolution/reference.h"
#include "engine/cpu/elementwise/activation.h"

namespace nyxe {
namespace {

enum Constant : std::uint32_t { kWeights, kBias, kWeightZeros = 4 };

std::uint64_t weight_count(const LayerCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const std::uint64_t taps = std::uint64_t{conv.kernel_h} * conv.kernel_w;
    if (taps > kTooLarge) return UINT64_MAX;
    std::uint64_t count;
    const std::uint64_t channels = std::uint64_t{call.input().shape[kC]} / conv.groups * call.output().shape[kC];
    return __builtin_mul_overflow(channels, taps, &count) ? UINT64_MAX : count;
}

// Weights that are the layer's second input have a batch item for every output channel, and gaps between those.
bool repacks_weights(const LayerCall& call) {
    return call.inputs() == 2 &&
           strides(call.input(1)).batch != std::uint64_t{call.input(1).shape[kH]} * call.input(1).shape[kW];
}

std::uint64_t repacked_bytes(const LayerCall& call) {
    if (!repacks_weights(call)) return 0;
    const std::uint64_t count = weight_count(call);
    return count < kTooLarge / sizeof(float) ? (count * sizeof(float) + 15) / 16 * 16 : kTooLarge;
}

std::uint32_t find_weights(const OperatorCall& call, const float*& weights) {
    const std::uint64_t count = weight_count(call);
    if (call.inputs() > 2) return KELN_FAIL(kNetInvalid, "[ERROR] The number of input is wrong.");
    if (call.inputs() == 1) {
        weights = call.constant_data<float>(kWeights, count);
        return weights != nullptr ? std::uint32_t{kNetOk}
                                  : KELN_FAIL(kNetInvalid, "Error: the convolution lacks weights.");
    }
    const KelN_Tensor& source = call.input(1);
    const std::size_t row = std::size_t{source.shape[kH]} * source.shape[kW];
    if (source.type != kF32 || source.shape[kC] != 1 || source.shape[kN] != call.output().shape[kC] ||
        row * source.shape[kN] != count)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Convolution.");
    const auto rows = view<const float>(source);
    weights = rows.data();
    if (!repacks_weights(call)) return kNetOk;
    auto* packed = reinterpret_cast<float*>(call.scratch);
    for (std::size_t o = 0; o < rows.batches; ++o) std::memcpy(packed + o * row, rows.plane(o, 0), row * sizeof(float));
    weights = packed;
    return kNetOk;
}

std::uint32_t activate(const OperatorCall& call, const TensorView<float>& out, std::size_t item) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    if (conv.activation == kNoActivation) return kNetOk;
    const bool slopes = conv.activation == kPReluActivation;
    const float* last =
        slopes && call.constants() > 0 ? call.constant_data<float>(call.constants() - 1, out.channels) : nullptr;
    if (slopes && last == nullptr) return KELN_FAIL(kNetInvalid, "Error: the convolution lacks its slopes.");
    return mf_KelN_Neon_Relu_For_NonReluOp_FL(
        out.plane(item, 0), last, static_cast<std::int32_t>(out.channels), static_cast<std::int32_t>(out.height),
        static_cast<std::int32_t>(out.width), static_cast<std::int32_t>(out.plane_stride),
        static_cast<std::int32_t>(conv.activation));
}

std::uint32_t run_floats(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const auto in = view<const float>(call.input());
    const auto out = view<float>(call.output());
    const float* weights = nullptr;
    if (const std::uint32_t result = find_weights(call, weights); result != kNetOk) return result;
    const float* bias = conv.has_bias != 0 ? call.constant_data<float>(kBias, out.channels) : nullptr;
    if (conv.has_bias != 0 && bias == nullptr) return KELN_FAIL(kNetInvalid, "Error: the convolution lacks its bias.");

    const std::size_t inputs = in.channels / conv.groups;
    const std::size_t outputs = out.channels / conv.groups;
    std::byte* border = call.scratch + repacked_bytes(call);
    for (std::size_t n = 0; n < out.batches; ++n) {
        for (std::size_t g = 0; g < conv.groups; ++g) {
            ConvolutionPart part{in, out};
            part.input = in.plane(n, g * inputs);
            part.input_channels = inputs;
            part.output = out.plane(n, g * outputs);
            part.output_channels = outputs;
            part.weights = weights + g * inputs * outputs * conv.kernel_h * conv.kernel_w;
            part.bias = bias != nullptr ? bias + g * outputs : nullptr;
            if (const std::uint32_t result = mf_KelN_Conv_C_FL(part, conv, border); result != kNetOk)
                return KELN_FAIL(result, "Error: mf_KelN_Conv_C_FL in Conv.");
        }
        if (const std::uint32_t result = activate(call, out, n); result != kNetOk) return result;
    }
    return kNetOk;
}

// The constant at an offset that the environment names; null when it is none of the layer's, or too small.
template <class T> const T* named_constant(const OperatorCall& call, std::uint32_t offset, std::uint32_t count) {
    for (std::uint32_t i = 0; i < call.constants(); ++i)
        if (call.net.offset_of(&call.constant(i)) == offset) return call.constant_data<T>(i, count);
    return nullptr;
}

// What turns the sums of each output channel into bytes.
class Channels {
public:
    explicit Channels(const OperatorCall& call)
        : conv_(call.layer<KelN_ConvLayer>()), one_{conv_.multiplier, conv_.shift,
                                                    call.constants() > 0 ? call.constant(kWeights).zero_point : 0,
                                                    static_cast<std::uint8_t>(call.output().zero_point)} {
        if (conv_.per_channel == 0) return;
        const auto& environment = call.environment<KelN_ConvOpEnv>();
        const std::uint32_t count = call.output().shape[kC];
        multipliers_ = named_constant<std::int32_t>(call, environment.multipliers, count);
        shifts_ = named_constant<std::uint32_t>(call, environment.shifts, count);
        zeros_ = call.constant_data<std::int32_t>(kWeightZeros, count);
    }

    bool complete() const {
        return conv_.per_channel == 0 || (multipliers_ != nullptr && shifts_ != nullptr && zeros_ != nullptr);
    }
    Requantisation operator[](std::size_t channel) const {
        if (conv_.per_channel == 0) return one_;
        return {multipliers_[channel], shifts_[channel], zeros_[channel], one_.output_zero};
    }

private:
    const KelN_ConvLayer& conv_;
    Requantisation one_;
    const std::int32_t* multipliers_ = nullptr;
    const std::uint32_t* shifts_ = nullptr;
    const std::int32_t* zeros_ = nullptr;
};

std::uint32_t run_bytes(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const auto in = view<const std::uint8_t>(call.input());
    const auto out = view<std::uint8_t>(call.output());
    const auto* weights = call.constant_data<std::uint8_t>(kWeights, weight_count(call));
    const auto* bias = conv.has_bias != 0 ? call.constant_data<std::int32_t>(kBias, out.channels) : nullptr;
    const Channels channels(call);
    if (weights == nullptr || (conv.has_bias != 0 && bias == nullptr) || !channels.complete())
        return KELN_FAIL(kNetInvalid, "[ERROR] mf_KelN_Conv_Quant_OpEnv_KnlSlide");
    const std::size_t of_channel = in.channels / conv.groups * conv.kernel_h * conv.kernel_w;
    for (std::size_t n = 0; n < out.batches; ++n)
        for (std::size_t o = 0; o < out.channels; ++o)
            convolve_bytes({in, out, n, o, weights + o * of_channel, bias != nullptr ? bias[o] : 0}, conv, channels[o]);
    return kNetOk;
}

} // namespace

std::uint32_t mf_KelN_Conv_OpEnv_Setup(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    if (in.type != kF32 && in.type != kU8) return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
    if (out.type != in.type) return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
    if (in.shape[kN] != out.shape[kN])
        return KELN_FAIL(kNetInvalid, "Error: The batch size of input and output is not equal.");
    if (conv.groups == 0 || in.shape[kC] % conv.groups != 0 || out.shape[kC] % conv.groups != 0)
        return KELN_FAIL(kNetInvalid, "[ERROR]: Group convolution error.");
    if (!sizes_agree(conv, in.shape, out.shape))
        return KELN_FAIL(kNetInvalid, "Error: the convolution's output has another size.");
    return kNetOk;
}

std::uint64_t convolution_scratch(const LayerCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const std::uint32_t* in = call.input().shape;
    if (call.input().type != kF32 || conv.groups == 0) return 0;
    return repacked_bytes(call) + bordered_bytes(conv, in[kC] / conv.groups, in[kH], in[kW]);
}

std::uint32_t mf_KelN_Conv_OpEnv_Run(const OperatorCall& call) {
    return call.input().type == kU8 ? run_bytes(call) : run_floats(call);
}

} // namespace nyxe
