// Factors and addends for channels or single elements.
#include <cmath>

#include "engine/core/log.h"
#include "engine/cpu/elementwise/activation.h"
#include "engine/cpu/elementwise/fixed_point.h"
#include "engine/layers/elementwise.h"

namespace nyxe::engine {
namespace {

constexpr std::uint32_t kPerChannel = 2; // layout of such constants

// fma rounds once, after the addition, so results may differ in the last bit from x * factor +
// addend.
constexpr auto kScaled = [](float x, float factor, float addend) { return std::fma(x, factor, addend); };

// Factors come from constant 0 and optional addends from constant 1, both per channel or one per
// element. The fused activation follows in the same pass.
std::uint32_t scale_floats(const OperatorCall& call) {
    const auto out = grid<float>(call.output());
    const auto in = grid<const float>(call.input());
    if (!same_shape(in, out) || call.constants() == 0) return KELN_FAIL(kNetInvalid, "The shapes in Scale differ.");
    const std::uint32_t layout = call.constant(0).layout;
    if (layout != kPerChannel && layout != kPlanar)
        return KELN_FAIL(kNetInvalid, "[ERROR] Unsupported dataLayout in Scale FL NEON.");
    // The number of values each constant must supply: one per channel, or one for every element of
    // the output.
    const auto count = static_cast<std::uint64_t>(layout == kPerChannel ? out.extent[kChannel] : out.size());
    const float* factors = call.constant_data<float>(0, count);
    // The last of three constants, or of two when the activation wants one, are slopes.
    const bool has_slopes = call.layer<KelN_ScaleLayer>().activation == static_cast<std::uint32_t>(Activation::kPReLU);
    // With PReLU, two constants are factors and slopes, and three are factors, addends and slopes.
    // Without it, the second constant is already the addends.
    const bool has_addends = call.constants() > (has_slopes ? 2u : 1u);
    const float* addends = has_addends ? call.constant_data<float>(1, count) : nullptr;
    FusedActivation activation;
    if (factors == nullptr || (has_addends && addends == nullptr) ||
        !FusedActivation::read(call, call.layer<KelN_ScaleLayer>().activation, call.output().shape[kC], activation))
        return KELN_FAIL(kNetInvalid, "Error: mf_KelN_Neon_Relu_For_NonReluOp_FL in scale.");

    // The layout of the factors is applied to the addends too, and both were requested with the
    // same count.
    const auto as_grid = [&](const float* values) {
        return layout == kPerChannel ? per_channel(values, out.extent) : dense(values, out.extent);
    };
    // A single 0 read through distances of 0 serves as addend for all elements, so the loop needs
    // no second form. It must live until the loop ends.
    constexpr float kNothing = 0.0f;
    const Grid<const float> factor = as_grid(factors);
    const Grid<const float> addend = has_addends ? as_grid(addends) : Grid<const float>{&kNothing, out.extent, {}};
    for_cached_parts(out.extent, [&](const auto& part) {
        map(part(out), kScaled, part(in), part(factor), part(addend));
        activation.apply(out, part);
    });
    return kNetOk;
}

// Each channel is a straight line over the byte values, so map_bytes gets a table per channel.
std::uint32_t scale_bytes(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_ScaleLayer>();
    const auto out = grid<std::uint8_t>(call.output());
    const auto in = grid<const std::uint8_t>(call.input());
    const std::uint32_t channels = call.input().shape[kC];
    if (!same_shape(in, out) || call.constants() == 0 || layer.shift > kMostFractionBits)
        return KELN_FAIL(kNetInvalid, "The shapes in Scale differ.");
    const KelN_Tensor& factors = call.constant(0);
    if (factors.type != kU8 && factors.type != kI32)
        return KELN_FAIL(kNetUnsupported, "Unsupported type of factors in Scale.");
    // One of the two pointers is set according to the type of the factors; the other stays null
    // and thereby selects the formula in the loop.
    const auto* bytes = factors.type == kU8 ? call.constant_data<std::uint8_t>(0, channels) : nullptr;
    const auto* integers = factors.type == kI32 ? call.constant_data<std::int32_t>(0, channels) : nullptr;
    const auto* addends = call.constants() > 1 ? call.constant_data<std::int32_t>(1, channels) : nullptr;
    if ((bytes == nullptr && integers == nullptr) || (call.constants() > 1 && addends == nullptr))
        return KELN_FAIL(kNetInvalid, "Too few factors in Scale.");
    for (std::ptrdiff_t c = 0; c < out.extent[kChannel]; ++c) {
        // Byte factors are first freed of their zero point and brought to layer.shift fractional
        // bits; i32 factors are taken as they are. With zero point 128, multiplier 512 and shift
        // 10, byte 130 gives 2 x 512 = 1024, a factor of 1.
        const std::int64_t factor =
            bytes != nullptr ? std::int64_t{bytes[c] - zero_point(factors)} * layer.multiplier : integers[c];
        const std::int64_t addend = addends != nullptr ? addends[c] : 0;
        // q enters without its zero point, and the output's is not added either; a constant offset
        // comes from the addend alone. That is added after the shift, so it counts in whole output
        // steps.
        map_bytes(out.at(kChannel, c), in.at(kChannel, c),
                  [&](int q) { return to_byte(without_fraction(q * factor, layer.shift) + addend); });
    }
    return kNetOk;
}

// The factors of an Axpy lie at the start of planes of one row or one column.
template <class T> bool first_of_planes(Grid<const T>& factors, const Extents& extents) {
    // One of the two axes may be longer than 1, for instance 1 row of 4 columns; the element at
    // row 0, column 0 of each plane is then the factor. The grid passed in is narrowed and spread,
    // so callers go on with the changed one.
    if (factors.extent[kRow] != 1 && factors.extent[kColumn] != 1) return false;
    factors = factors.at(kRow, 0).at(kColumn, 0);
    return spread(factors, extents);
}

// Computes data x factor + addend, where input 0 is the factor, input 1 the data and input 2, if
// present, the addend.
std::uint32_t axpy_floats(const OperatorCall& call) {
    const auto out = grid<float>(call.output());
    auto factor = grid<const float>(call.input(0));
    auto data = grid<const float>(call.input(1));
    constexpr float kNothing = 0.0f;
    // Stands in for a missing third input: one 0 repeated over the whole extent.
    Grid<const float> addend{&kNothing, out.extent, {}};
    if (call.inputs() == 3) addend = grid<const float>(call.input(2));
    if (!first_of_planes(factor, out.extent))
        return KELN_FAIL(kNetUnsupported, "[ERROR] The H&W of the first input should be 1 in Axpy.");
    if (!spread(data, out.extent) || !spread(addend, out.extent))
        return KELN_FAIL(kNetInvalid, "[ERROR] The shapes in Axpy(FL) differ.");
    FusedActivation activation;
    if (!FusedActivation::read(call, call.layer<KelN_AxpyLayer>().activation, call.output().shape[kC], activation))
        return KELN_FAIL(kNetInvalid, "Error: mf_KelN_Neon_Relu_For_NonReluOp_FL in Axpy.");
    for_cached_parts(out.extent, [&](const auto& part) {
        map(
            part(out), [](float x, float a, float y) { return y + x * a; }, part(data), part(factor), part(addend));
        activation.apply(out, part);
    });
    return kNetOk;
}

std::uint32_t axpy_bytes(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_AxpyLayer>();
    const auto out = grid<std::uint8_t>(call.output());
    auto factor = grid<const std::uint8_t>(call.input(0));
    auto data = grid<const std::uint8_t>(call.input(1));
    const bool adds = call.inputs() == 3;
    // Without a third input the data fill its place so that the map has three valid grids; sum is
    // then 0 and cancels them.
    auto addend = adds ? grid<const std::uint8_t>(call.input(2)) : data;
    if (!first_of_planes(factor, out.extent))
        return KELN_FAIL(kNetUnsupported, "[ERROR] The H&W of the first input should be 1 in Axpy.");
    if (!spread(data, out.extent) || !spread(addend, out.extent) || layer.shift > kMostFractionBits)
        return KELN_FAIL(kNetInvalid, "[ERROR] mf_KelN_Axpy_Quant_OpEnv_Neon_U8.");
    const std::int64_t zero_a = zero_point(call.input(0)), zero_x = zero_point(call.input(1)),
                       zero_y = adds ? zero_point(call.input(2)) : 0, zero_out = zero_point(call.output()),
                       product = layer.product_multiplier, sum = adds ? layer.addend_multiplier : 0;
    // Both products must have shift fractional bits before they are added. With shift 8, product
    // 256, x - zero_x = 4 and a - zero_a = 3, the value is 3072, which gives 12 before zero_out.
    // The parameters follow the order of the grids in the map below: factor, data, addend.
    const auto axpy = [=, shift = layer.shift](std::uint8_t a, std::uint8_t x, std::uint8_t y) {
        const std::int64_t value = (x - zero_x) * (a - zero_a) * product + (y - zero_y) * sum;
        return to_byte(without_fraction(value, shift) + zero_out);
    };
    map(out, axpy, factor, data, addend);
    return kNetOk;
}

std::uint32_t mf_KelN_Scale_OpEnv_Run(const OperatorCall& call) {
    if (all_are(kF32, call)) return scale_floats(call);
    if (all_are(kU8, call)) return scale_bytes(call);
    return KELN_FAIL(kNetUnsupported, "Unsupported data type in Scale.");
}

std::uint32_t mf_KelN_Axpy_OpEnv_Run(const OperatorCall& call) {
    // The functions below read input 1 without asking and take any count other than 3 as two
    // inputs, so the count is settled first.
    if (call.inputs() != 2 && call.inputs() != 3)
        return KELN_FAIL(kNetInvalid, "[ERROR] The number of input (%d) is wrong.", call.inputs());
    if (all_are(kF32, call)) return axpy_floats(call);
    if (all_are(kU8, call)) return axpy_bytes(call);
    // Reached when the types are mixed; the output's type picks the message and the code.
    if (call.output().type == kF32) return KELN_FAIL(kNetInvalid, "[ERROR] The data type is wrong in Axpy(FL).");
    if (call.output().type == kU8) return KELN_FAIL(kNetInvalid, "[ERROR] mf_KelN_Axpy_Quant_OpEnv_Neon_U8.");
    return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported data type in Axpy.");
}

std::uint32_t mf_KelN_EqualSelect_OpEnv_Run(const OperatorCall& call) {
    if (call.output().type != kF32) return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported data type in EqualSelect.");
    if (!all_are(kF32, call)) return KELN_FAIL(kNetInvalid, "[ERROR] mf_KelN_EqualSelect_OpEnv_Neon_FL.");
    const auto out = grid<float>(call.output());
    const auto first = grid<const float>(call.input(0));
    // Tested before input 1 is touched.
    if (call.inputs() != 2) return KELN_FAIL(kNetInvalid, "[ERROR] mf_KelN_EqualSelect_OpEnv_Neon_FL.");
    const auto second = grid<const float>(call.input(1));
    if (!same_shape(first, out) || !same_shape(second, out)) return refuse_shapes(call);
    // Keeps a value where both inputs agree and writes 0 elsewhere: 2 and 2 give 2, 2 and 3 give
    // 0. A NaN equals nothing, so it gives 0 as well.
    map(
        out, [](float a, float b) { return a == b ? a : 0.0f; }, first, second);
    return kNetOk;
}

constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 408, .object_size = 40, .run = mf_KelN_Scale_OpEnv_Run},
    {.id = 623, .run = mf_KelN_EqualSelect_OpEnv_Run},
    {.id = 624, .run = mf_KelN_Axpy_OpEnv_Run},
};

} // namespace

constinit const OperatorFamily kScalingCpu{kOperators};

} // namespace nyxe::engine
