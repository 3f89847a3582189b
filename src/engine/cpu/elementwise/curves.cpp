// Activations as operators of their own: one curve for every element.
#include "base/convert.h"
#include "engine/core/log.h"
#include "engine/cpu/elementwise/activation.h"
#include "engine/cpu/elementwise/exponential.h"
#include "engine/cpu/elementwise/fixed_point.h"
#include "engine/layers/elementwise.h"

namespace nyxe::engine {
namespace {

// Bounds and slopes of single channels lie in constants of this layout.
constexpr std::uint32_t kPerChannel = 2;

// Compares the shapes axis by axis; nothing is repeated to fit, unlike in the operators with
// several inputs.
bool shapes_agree(const OperatorCall& call) { return std::ranges::equal(call.input().shape, call.output().shape); }

// Runs a float curve over the tensor. On a mismatch it returns before anything is written.
template <class Curve> std::uint32_t bend(const OperatorCall& call, const Curve& curve) {
    if (!shapes_agree(call)) return refuse_shapes(call);
    map(grid<float>(call.output()), curve, grid<const float>(call.input()));
    return kNetOk;
}

// The byte counterpart of bend. map_bytes calls the curve once for each q from 0 to 255 and then
// looks results up, so the curve must depend on q alone and accept values that never occur in the
// input.
template <class Curve> std::uint32_t bend_bytes(const OperatorCall& call, const Curve& curve) {
    if (!shapes_agree(call)) return refuse_shapes(call);
    map_bytes(grid<std::uint8_t>(call.output()), grid<const std::uint8_t>(call.input()), curve);
    return kNetOk;
}

// exponential cuts its argument to about 88.4 in size, so the divisor stays finite and is at least
// 1.
float sigmoid(float x) { return 1.0f / (1.0f + exponential(-x)); }

// tanh x = (e^2x - 1) / (e^2x + 1). The cut inside exponential matters: for x = 50 an infinite e
// would give infinity over infinity, while the finite one gives 1.
float hyperbolic_tangent(float x) {
    const float e = exponential(2.0f * x);
    return (e - 1.0f) / (e + 1.0f);
}

// The model stores what every byte becomes.
std::uint32_t look_up(const OperatorCall& call) {
    // Needs 256 entries, as map_bytes asks for all of them. Scales and zero points are not
    // consulted here, so the entries must already account for them.
    const std::uint8_t* table = call.layer<KelN_TableLayer>().table;
    return bend_bytes(call, [table](int q) { return table[q]; });
}

// The ratio of the scales becomes an integer with 22 fractional bits. With scales 0.5 and 0.25 the
// factor is 2 x 2^22 = 8388608; for zero points 10 and 5, byte 13 gives 3 x 2 + 5 = 11, and bytes
// up to 10 give 5, the output's zero.
std::uint32_t relu_bytes(const OperatorCall& call) {
    // Leaves room in 32 bits for ratios below 512, since 512 x 2^22 = 2^31.
    constexpr std::uint32_t kBits = 22;
    const KelN_Tensor &in = call.input(), &out = call.output();
    const auto factor = truncate<std::int32_t>(in.scale / out.scale * static_cast<float>(1 << kBits));
    const std::int32_t zero_in = zero_point(in), zero_out = zero_point(out);
    return bend_bytes(call, [=](int q) {
        // The product is widened first: at a ratio of 4 the factor is 2^24, and 255 times that no
        // longer fits 32 bits.
        return to_byte(zero_out + without_fraction(std::int64_t{std::max(q - zero_in, 0)} * factor, kBits));
    });
}

// Leaky slopes per channel in fixed point, with one look-up table built for each channel. The
// slopes and the positive multiplier share layer.shift as their number of fractional bits.
std::uint32_t prelu_bytes(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_PReLULayer>();
    const auto in = grid<const std::uint8_t>(call.input());
    const auto out = grid<std::uint8_t>(call.output());
    const auto* slopes = call.constant_data<std::int32_t>(0, call.input().shape[kC]);
    // The slopes were counted by the input's channels and the loop runs over the output's, so
    // equal shapes are what keeps slopes[c] in range.
    if (slopes == nullptr || layer.shift > kMostFractionBits || !shapes_agree(call))
        return KELN_FAIL(kNetInvalid, "[ERROR] mf_KelN_Relu_Neon_Quant in prelu qua.");
    const std::int32_t zero_in = zero_point(call.input()), zero_out = zero_point(call.output());
    for (std::ptrdiff_t c = 0; c < out.extent[kChannel]; ++c)
        map_bytes(out.at(kChannel, c), in.at(kChannel, c), [&](int q) {
            // With shift 4, positive multiplier 16 and slope 4, a value of 8 gives 128 / 16 = 8,
            // and -8 gives -32 / 16 = -2.
            const std::int64_t value = q - zero_in;
            return to_byte(zero_out +
                           without_fraction(value * (value < 0 ? slopes[c] : layer.positive_multiplier), layer.shift));
        });
    return kNetOk;
}

// x min(max(x + 3, 0), 6) / 6, the gate and the product in fixed point.
std::uint32_t hard_swish_bytes(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_HardSwishLayer>();
    constexpr std::uint32_t kMostBits = 24; // two multipliers and their product fit 64 bits
    // With a shift of 0, one / 2 below would be 0 and the gate would lose its offset of a half.
    if (layer.shift < 1 || layer.shift > kMostBits) return KELN_FAIL(kNetInvalid, "Wrong shift in HardSwish.");
    const std::int32_t zero_in = zero_point(call.input()), zero_out = zero_point(call.output());
    return bend_bytes(call, [&](int q) {
        const std::int64_t value = q - zero_in, one = std::int64_t{1} << layer.shift;
        // (x + 3) / 6 is x / 6 + 1/2, so the sum starts at one / 2. With shift 8, a product of 64
        // stands for x / 6 = 0.25; the gate is 64 + 128 = 192, or 0.75, which is (1.5 + 3) / 6.
        const std::int64_t gate = std::clamp<std::int64_t>(value * layer.gate_multiplier + one / 2, 0, one);
        // The output multiplier and the gate bring shift fractional bits each, hence twice the
        // shift.
        return to_byte(zero_out + without_fraction(value * layer.output_multiplier * gate, 2 * layer.shift));
    });
}

std::uint32_t mf_KelN_ReLU_OpEnv_Run(const OperatorCall& call) {
    if (all_are(kF32, call)) return bend(call, relu);
    if (all_are(kU8, call)) return relu_bytes(call);
    return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
}

std::uint32_t mf_KelN_ReLU6_OpEnv_Run(const OperatorCall& call) {
    return all_are(kF32, call) ? bend(call, relu6) : KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
}

// Floats take the slopes as a grid over the channels in one map; bytes go to prelu_bytes, whose
// slopes are integers.
std::uint32_t mf_KelN_PReLU_OpEnv_Run(const OperatorCall& call) {
    if (all_are(kU8, call)) return prelu_bytes(call);
    if (!all_are(kF32, call)) return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type in PReLU.");
    const auto out = grid<float>(call.output());
    const auto* slopes = call.constant_data<float>(0, call.output().shape[kC]);
    if (slopes == nullptr || !shapes_agree(call)) return KELN_FAIL(kNetInvalid, "Error: mf_KelN_Relu_Neon_FL(PReLU)");
    map(out, prelu, grid<const float>(call.input()), per_channel(slopes, out.extent));
    return kNetOk;
}

std::uint32_t mf_KelN_Clamp_OpEnv_Run(const OperatorCall& call) {
    if (!all_are(kF32, call)) return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported data type in Clamp.");
    const std::uint32_t channels = call.output().shape[kC];
    // Constant 0 holds the upper bounds and constant 1 the lower ones, with one value per channel.
    const auto* high = call.constant_data<float>(0, channels);
    const auto* low = call.constants() > 1 ? call.constant_data<float>(1, channels) : high;
    if (high == nullptr || low == nullptr || call.constant(0).layout != kPerChannel)
        return KELN_FAIL(kNetInvalid, "[ERROR] The data layerout of max_coee is wrong.");
    if (!shapes_agree(call)) return refuse_shapes(call);
    const auto out = grid<float>(call.output());
    // The lower bound is applied last and wins if the two cross. Both comparisons are false for a
    // NaN, which therefore passes unchanged.
    const auto cut = [](float x, float upper, float lower) {
        const float below = x > upper ? upper : x;
        return below < lower ? lower : below;
    };
    map(out, cut, grid<const float>(call.input()), per_channel(high, out.extent), per_channel(low, out.extent));
    return kNetOk;
}

std::uint32_t mf_KelN_Sigmoid_OpEnv_Run(const OperatorCall& call) {
    if (all_are(kF32, call)) return bend(call, [](float x) { return sigmoid(x); });
    if (all_are(kU8, call)) return look_up(call);
    return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data type in Sigmoid.");
}

// Floats are computed and bytes come from the model's table, as in Sigmoid. Other types return
// kNetInvalid here, where Sigmoid returns kNetUnsupported.
std::uint32_t mf_KelN_TanH_OpEnv_Run(const OperatorCall& call) {
    if (all_are(kF32, call)) return bend(call, [](float x) { return hyperbolic_tangent(x); });
    if (all_are(kU8, call)) return look_up(call);
    if (call.input().type == kU16) return KELN_FAIL(kNetInvalid, "[ERROR] Unsupported Data Type (U16) in TanH");
    return KELN_FAIL(kNetInvalid, "[ERROR] Unsupported Data Type (%d) in TanH", call.input().type);
}

std::uint32_t mf_KelN_HardSwish_OpEnv_Run(const OperatorCall& call) {
    if (all_are(kF32, call)) return bend(call, [](float x) { return x * relu6(x + 3.0f) * 0.16666667f; });
    if (all_are(kU8, call)) return hard_swish_bytes(call);
    return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported data type in HardSwish.");
}

std::uint32_t mf_KelN_HardSigmoid_OpEnv_Run(const OperatorCall& call) {
    if (!all_are(kF32, call)) return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported data type in HardSigmoid (Neon).");
    const auto& layer = call.layer<KelN_HardSigmoidLayer>();
    // The line is cut at 1 first and at 0 by relu. With slope 0.2 and offset 0.5, x = 1 gives 0.7,
    // x = 4 gives 1 and x = -5 gives 0.
    return bend(call, [slope = layer.slope, offset = layer.offset](float x) {
        const float line = offset + slope * x;
        return relu(line > 1.0f ? 1.0f : line);
    });
}

// Entries without .object_size take that member's default.
constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 111, .run = mf_KelN_ReLU_OpEnv_Run},
    {.id = 257, .object_size = 4, .run = mf_KelN_PReLU_OpEnv_Run},
    {.id = 258, .object_size = 4, .run = mf_KelN_Sigmoid_OpEnv_Run},
    {.id = 261, .object_size = 40, .run = mf_KelN_ReLU6_OpEnv_Run},
    {.id = 616, .run = mf_KelN_TanH_OpEnv_Run},
    {.id = 621, .run = mf_KelN_HardSwish_OpEnv_Run},
    {.id = 622, .object_size = 40, .run = mf_KelN_Clamp_OpEnv_Run},
    {.id = 976, .run = mf_KelN_HardSigmoid_OpEnv_Run},
};

} // namespace

constinit const OperatorFamily kCurvesCpu{kOperators};

} // namespace nyxe::engine
