// Convolutions with their weights in the plain order.
#include <algorithm>
#include <span>

#include "engine/core/log.h"
#include "engine/cpu/convolution/convolution.h"
#include "engine/cpu/convolution/layer_sweep.h"

namespace nyxe::engine {
namespace {

// Places in the layer's list of constants. Multipliers and shifts for each channel have none here,
// since they are found through offsets in the environment.
enum Constant : std::uint32_t { kWeights, kBias, kWeightZeros = 4 };

// The leading 64-bit 1 makes the whole product 64 bits wide; the sweep's own fields would be
// multiplied in a narrower type.
std::uint64_t kernel_values(const Sweep& sweep) { return std::uint64_t{1} * sweep.channels * sweep.kernel_size; }
// out_channels counts the outputs of one group, so the layer's total needs the groups as well.
std::uint32_t all_outputs(const Sweep& sweep) { return static_cast<std::uint32_t>(sweep.groups * sweep.out_channels); }

// Weights are a constant, or the layer's second input, which has a batch item for every output channel.
std::uint32_t find_weights(const OperatorCall& call, FloatSweep& sweep) {
    const std::uint64_t kernel = kernel_values(sweep);
    const std::uint32_t outputs = all_outputs(sweep);
    sweep.weights = {nullptr, 0, 0, static_cast<std::ptrdiff_t>(kernel)};
    if (call.inputs() > 2) return KELN_FAIL(kNetInvalid, "[ERROR] The number of input is wrong.");
    if (call.inputs() == 1) {
        sweep.weights.data = call.constant_data<float>(kWeights, kernel * outputs);
        return sweep.weights.data != nullptr ? std::uint32_t{kNetOk}
                                             : KELN_FAIL(kNetInvalid, "Error: the convolution lacks weights.");
    }
    const KelN_Tensor& source = call.input(1);
    // One item holds a whole kernel with its input channels folded into rows and columns: 3
    // channels of a 3x3 kernel need shape[kH] * shape[kW] to be 27, however the two divide it.
    if (source.type != kF32 || source.shape[kC] != 1 || source.shape[kN] != outputs ||
        std::uint64_t{source.shape[kH]} * source.shape[kW] != kernel)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Convolution.");
    sweep.weights.data = batch_item<const float>(source, 0);
    // The way from one output's kernel to the next comes from the tensor's own batch stride, not
    // from the kernel's size.
    sweep.weights.single_size = static_cast<std::ptrdiff_t>(strides(source).batch);
    return kNetOk;
}

std::uint32_t mf_KelN_Conv_FLOAT_OpEnv_KnlSlide(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    FloatSweep sweep{};
    if (!describe(call, sweep)) return kNetInvalid;
    if (const std::uint32_t result = find_weights(call, sweep); result != kNetOk) return result;
    // Without constant weights the bias may stand alone.
    const std::uint32_t bias = call.inputs() > 1 && call.constants() == 1 ? 0 : std::uint32_t{kBias};
    if (conv.has_bias != 0) sweep.bias = call.constant_data<float>(bias, all_outputs(sweep));
    if (conv.has_bias != 0 && sweep.bias == nullptr)
        return KELN_FAIL(kNetInvalid, "Error: the convolution lacks its bias.");
    if (!read_activation(call, conv.activation, sweep.activation)) {
        return KELN_FAIL(kNetInvalid, "Error: mf_KelN_Neon_Relu_For_NonReluOp_FL in convolution.");
    }
    sweep.border_value = conv.border_value;
    for (std::uint32_t n = 0; n < call.output().shape[kN]; ++n) {
        sweep.in = batch_item<const float>(call.input(), n);
        sweep.out = batch_item<float>(call.output(), n);
        run(sweep, call.scratch);
    }
    return kNetOk;
}

// The constant at an offset that the environment names; null when it is none of the layer's, or too small.
template <class T> const T* named_constant(const OperatorCall& call, std::uint32_t offset, std::uint32_t count) {
    for (std::uint32_t i = 0; i < call.constants(); ++i)
        if (call.net.offset_of(&call.constant(i)) == offset) return call.constant_data<T>(i, count);
    return nullptr;
}

// Kernels that bytes are convolved with most. Around these the border is the input's zero point; other layers state a
// value of their own.
bool is_common(const KelN_ConvLayer& conv, bool depthwise) {
    struct Case {
        std::uint32_t height, width, stride, dilation;
    };
    // The two lists differ, so the same kernel can be common in one kind of layer and not in the
    // other: 3x3 at dilation 8 stands only among the dense ones. A change here also changes which
    // border border_byte picks and which pads mixes_borders refuses.
    static constexpr Case kDepthwise[] = {{2, 2, 1, 1}, {3, 3, 1, 1}, {3, 3, 1, 2}, {3, 3, 1, 4}, {3, 3, 2, 1},
                                          {5, 5, 1, 1}, {5, 5, 2, 1}, {7, 6, 1, 1}, {7, 7, 1, 1}, {7, 7, 2, 1}};
    static constexpr Case kDense[] = {
        {1, 1, 1, 1}, {1, 1, 2, 1}, {1, 3, 1, 1}, {1, 5, 1, 1}, {1, 7, 1, 1},  {2, 2, 1, 1}, {2, 2, 2, 1}, {3, 1, 1, 1},
        {3, 3, 1, 1}, {3, 3, 1, 2}, {3, 3, 1, 4}, {3, 3, 1, 8}, {3, 3, 1, 16}, {3, 3, 2, 1}, {4, 4, 4, 1}, {5, 1, 1, 1},
        {5, 5, 1, 1}, {5, 5, 2, 1}, {7, 1, 1, 1}, {7, 7, 1, 1}, {7, 7, 2, 1},  {7, 7, 3, 1}, {9, 9, 1, 1}};
    const auto cases = depthwise ? std::span<const Case>(kDepthwise) : std::span<const Case>(kDense);
    return std::any_of(cases.begin(), cases.end(), [&](const Case& one) {
        // One stride and one dilation have to hold for both directions. A 3x3 kernel with stride 2
        // down and 1 across is therefore not common.
        return one.height == conv.kernel_h && one.width == conv.kernel_w && one.stride == conv.stride_h &&
               one.stride == conv.stride_w && one.dilation == conv.dilation_h && one.dilation == conv.dilation_w;
    });
}

bool is_depthwise(const LayerCall& call) {
    // Both channel counts have to equal the groups. A layer with 8 inputs, 8 groups and 16 outputs
    // counts as dense and is looked up in that list.
    const std::uint32_t groups = call.layer<KelN_ConvLayer>().groups;
    return groups == call.input().shape[kC] && groups == call.output().shape[kC];
}

std::uint8_t border_byte(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    if (is_common(conv, is_depthwise(call))) return static_cast<std::uint8_t>(call.input().zero_point);
    // Takes the first byte of the field as it lies in memory. The number in it is not converted or
    // rounded to a byte.
    return reinterpret_cast<const std::uint8_t&>(conv.border_value);
}

std::uint32_t mf_KelN_Conv_Quant_OpEnv_KnlSlide(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    ByteSweep sweep{};
    if (!describe(call, sweep)) return kNetInvalid;
    const std::uint32_t outputs = all_outputs(sweep);
    const std::uint64_t kernel = kernel_values(sweep);
    sweep.weights = {call.constant_data<std::uint8_t>(kWeights, kernel * outputs), 0, 0,
                     static_cast<std::ptrdiff_t>(kernel)};
    if (conv.has_bias != 0) sweep.bias = call.constant_data<std::int32_t>(kBias, outputs);
    if (sweep.weights.data == nullptr || (conv.has_bias != 0 && sweep.bias == nullptr)) return kNetInvalid;

    // scale points to this copy until the per-channel shifts replace it, so it has to outlive the
    // runs below.
    const std::uint32_t shift = conv.shift;
    OutputScale& scale = sweep.out_scale;
    scale = {&conv.multiplier, &shift, &call.constant(kWeights).zero_point, conv.per_channel != 0,
             static_cast<std::uint8_t>(call.output().zero_point)};
    // These replace the single values set above, with one entry for each output of all groups. The
    // zeros have a fixed place among the constants, while the other two are looked up by offset;
    // if one of the three is not found, the layer fails.
    if (scale.per_channel) {
        const auto& environment = call.environment<KelN_ConvOpEnv>();
        scale.multipliers = named_constant<std::int32_t>(call, environment.multipliers, outputs);
        scale.shifts = named_constant<std::uint32_t>(call, environment.shifts, outputs);
        scale.weight_zeros = call.constant_data<std::int32_t>(kWeightZeros, outputs);
        if (scale.multipliers == nullptr || scale.shifts == nullptr || scale.weight_zeros == nullptr)
            return kNetInvalid;
    }
    // Checks every shift that can be used: one for the layer, or one for each output. In C++ a
    // shift by 64 or more is undefined even for 64-bit values.
    if (std::any_of(scale.shifts, scale.shifts + (scale.per_channel ? outputs : 1), [](auto s) { return s > 63; }))
        return kNetInvalid;
    sweep.border_value = border_byte(call);
    for (std::uint32_t n = 0; n < call.output().shape[kN]; ++n) {
        sweep.in = batch_item<const std::uint8_t>(call.input(), n);
        sweep.out = batch_item<std::uint8_t>(call.output(), n);
        run(sweep, call.scratch);
    }
    return kNetOk;
}

// The last line of every failure.
std::uint32_t close(const OperatorCall& call, std::uint32_t result) {
    // Success passes through without a message, so callers can hand over any result. A failure
    // gets the line of its data type after the messages logged before it.
    if (result == kNetOk) return kNetOk;
    return KELN_FAIL(result, "%s",
                     call.input().type == kU8 ? "[ERROR] mf_KelN_Conv_Quant_OpEnv_KnlSlide"
                                              : "[ERROR] mf_KelN_Conv_FLOAT_OpEnv_KnlSlide");
}

// Borders are added or cut off, not both. Only rare kernels of bytes find their way through both.
bool mixes_borders(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    // Pads of -1, 0, 2 and 0 give least -1 and most 2, which is a mix even though the two lie on
    // different sides. Floats are refused then, and so are common kernels of bytes, but a 3x3
    // kernel of bytes at stride 3 may go on.
    const auto [least, most] = std::minmax({conv.pad_top, conv.pad_left, conv.pad_bottom, conv.pad_right});
    return least < 0 && most > 0 && (call.input().type == kF32 || is_common(conv, is_depthwise(call)));
}

} // namespace

// Checks the layer and runs nothing. The types come first, because mixes_borders and close choose
// by them and know only floats and bytes.
std::uint32_t mf_KelN_Conv_OpEnv_Setup(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    if ((in.type != kF32 && in.type != kU8) || out.type != in.type)
        return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
    const auto refuse = [&](const char* reason) { return KELN_LOG("%s", reason), close(call, kNetInvalid); };
    if (in.shape[kN] != out.shape[kN]) return refuse("Error: The batch size of input and output is not equal.");
    // Zero groups have to be caught before the remainders, which divide by them.
    if (conv.groups == 0 || in.shape[kC] % conv.groups != 0 || out.shape[kC] % conv.groups != 0)
        return refuse("[ERROR]: Group convolution error.");
    if (mixes_borders(call)) return refuse("[ERROR] mf_KelN_MakeBorder3D_Neon_FL");
    if (Sweep sweep{}; !describe(call, sweep)) return refuse("Error: the convolution's output has another size.");
    return kNetOk;
}

// Describes the layer as the runs do, so that the size fits the sweep they make. A layer that
// can't be described needs 0, and setup refuses it by the same test.
std::uint64_t convolution_scratch(const LayerCall& call) {
    Sweep sweep{};
    if (!describe(call, sweep)) return 0;
    return call.input().type == kU8 ? byte_scratch(sweep) : float_scratch(sweep);
}

// Tells only bytes from the rest, so it counts on setup having let through nothing but kF32 and
// kU8. Both results go through close, which leaves a success as it is.
std::uint32_t mf_KelN_Conv_OpEnv_Run(const OperatorCall& call) {
    return close(call, call.input().type == kU8 ? mf_KelN_Conv_Quant_OpEnv_KnlSlide(call)
                                                : mf_KelN_Conv_FLOAT_OpEnv_KnlSlide(call));
}

} // namespace nyxe::engine
