// Between the numbers and layouts of the processor's tensors and those of others: bytes with a scale, and packed
// fixed-point numbers. The packed layouts are tensors with other distances, so every conversion is one pass.
#include <cstring>

#include "base/convert.h"
#include "engine/core/grid.h"
#include "engine/core/log.h"
#include "engine/cpu/elementwise/fixed_point.h"
#include "engine/layers/elementwise.h"

namespace nyxe::engine {
namespace {

// The modes that change_numbers singles out. Modes 0, 1 and 5 have no case of their own there and
// end in pack or unpack.
enum Mode : std::uint32_t { kInterleave = 2, kRealign = 3, kBorder = 4, kLastMode = 5 };

// Clears the whole output before the first input element is read, so the two tensors must not
// share memory. Gaps that the map does not reach stay 0.
template <class Out, class In, class F>
std::uint32_t convert(const KelN_Tensor& in, const KelN_Tensor& out, const F& f) {
    std::memset(reinterpret_cast<void*>(out.bound), 0, tensor_bytes(out)); // what lies between rows and planes
    map(grid<Out>(out), f, grid<const In>(in));
    return kNetOk;
}

// Moves bit patterns without arithmetic, so the element size alone picks the loop and a NaN in f32
// keeps its bits. Scales and zero points play no part, which is why the types must be equal.
std::uint32_t copy(const KelN_Tensor& in, const KelN_Tensor& out) {
    const auto same = [](auto value) { return value; };
    if (in.type != out.type) return kNetInvalid;
    switch (element_size(in.type)) {
    case 1: return convert<std::uint8_t, std::uint8_t>(in, out, same);
    case 2: return convert<std::uint16_t, std::uint16_t>(in, out, same);
    case 4: return convert<std::uint32_t, std::uint32_t>(in, out, same);
    default: return kNetInvalid;
    }
}

std::uint32_t pack(const KelN_Tensor& in, const KelN_Tensor& out, float multiplier) {
    const float zero = static_cast<float>(zero_point(in)), step = in.scale * multiplier;
    if (in.type == kF32 && out.type == kU8)
        return convert<std::uint8_t, float>(in, out, [](float x) { return truncate<std::uint8_t>(x); });
    if (in.type == kF32 && out.type == kI32)
        return convert<std::int32_t, float>(in, out, [=](float x) { return truncate<std::int32_t>(x * multiplier); });
    if (in.type == kU8 && out.type == kU8) return copy(in, out);
    if (in.type == kU8 && out.type == kI32)
        return convert<std::int32_t, std::uint8_t>(
            in, out, [=](std::uint8_t q) { return truncate<std::int32_t>((static_cast<float>(q) - zero) * step); });
    return KELN_FAIL(kNetInvalid, "Error data type. %u %u ", in.type, out.type);
}

// The way back from pack, from i32 alone. Both divisors, the multiplier and the output's scale,
// are tested before they are used.
std::uint32_t unpack(const KelN_Tensor& in, const KelN_Tensor& out, float multiplier) {
    if (in.type == kI32 && out.type == kI32) return KELN_FAIL(kNetInvalid, "Error NEON Don't Support S32 type yet.");
    if (in.type != kI32 || (out.type != kF32 && out.type != kU8))
        return KELN_FAIL(kNetInvalid, "Error data type. %u %u ", in.type, out.type);
    if (multiplier == 0) return KELN_FAIL(kNetInvalid, "Error: the multiplier is 0.");
    if (out.type == kF32)
        return convert<float, std::int32_t>(
            in, out, [step = 1.0f / multiplier](std::int32_t x) { return static_cast<float>(x) * step; });
    if (out.scale == 0.0f) return KELN_FAIL(kNetInvalid, "Error: the output has no scale.");
    // Two divisions folded into one factor. With scale 0.5, multiplier 1024 and zero point 10 the
    // step is 1/512, so 1536 becomes 3 + 10 = 13.
    const float step = 1.0f / (out.scale * multiplier), zero = static_cast<float>(zero_point(out));
    return convert<std::uint8_t, std::int32_t>(
        in, out, [=](std::int32_t x) { return truncate<std::uint8_t>(static_cast<float>(x) * step + zero); });
}

// Works on its own copy of the descriptor: the caller's tensor keeps its alignment, while both
// describe the same memory.
KelN_Tensor tight(KelN_Tensor tensor) {
    std::ranges::fill(tensor.alignment, 1);
    return tensor;
}

// Which side has the packed numbers.
enum class Packed { kInput, kOutput };

// Common body of FixPoint and UnfixPoint; side tells which tensor has to be the packed one.
std::uint32_t change_numbers(const OperatorCall& call, Packed side) {
    const auto& layer = call.layer<KelN_FixPointLayer>();
    const KelN_Tensor &in = call.input(), &out = call.output();
    const bool packs = side == Packed::kOutput;
    if (!std::ranges::equal(in.shape, out.shape)) return KELN_FAIL(kNetInvalid, "Error size don't match.");
    if (layer.mode == kBorder || layer.mode > kLastMode)
        return KELN_FAIL(kNetInvalid, "Error ,no support type in %s [%u] ", packs ? "fixPoint" : "unfixPoint",
                         layer.mode);
    // These modes change the layout alone: the multiplier is ignored, and the packed side is read
    // or written as if its alignments were 1, whatever its descriptor says. Hence they return
    // before the test of is_packed.
    if (layer.mode == kInterleave || layer.mode == kRealign) return packs ? copy(in, tight(out)) : copy(tight(in), out);
    const KelN_Tensor& packed = packs ? out : in;
    if (!is_packed(packed))
        return KELN_FAIL(kNetInvalid, "Error Alignment in fixPoint [%d].",
                         packed.alignment[kC] != 1   ? 1
                         : packed.alignment[kW] != 1 ? 3
                                                     : 4);
    // The integer multiplier becomes a float here, so above 2^24 it may be rounded.
    return (packs ? pack : unpack)(in, out, static_cast<float>(layer.multiplier));
}

std::uint32_t mf_KelN_FixPoint_OpEnv_Run(const OperatorCall& call) { return change_numbers(call, Packed::kOutput); }
std::uint32_t mf_KelN_UnfixPoint_OpEnv_Run(const OperatorCall& call) { return change_numbers(call, Packed::kInput); }

std::uint32_t mf_KelN_Dequantize_OpEnv_Run(const OperatorCall& call) {
    const KelN_Tensor &in = call.input(), &out = call.output();
    if (in.type != kU8 || out.type != kF32)
        return KELN_FAIL(kNetInvalid, "Dequantize turns u8 into f32, not %u into %u.", in.type, out.type);
    if (!std::ranges::equal(in.shape, out.shape)) return KELN_FAIL(kNetInvalid, "Error size don't match.");
    // scale x (q - zero) is multiplied out, which leaves one product and one sum per element. With
    // scale 0.5 and zero point 128 the offset is -64, and byte 130 gives 65 - 64 = 1.
    const float scale = in.scale, offset = -(scale * static_cast<float>(zero_point(in)));
    map(
        grid<float>(out), [=](std::uint8_t q) { return scale * static_cast<float>(q) + offset; },
        grid<const std::uint8_t>(in));
    return kNetOk;
}

constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 702, .run = mf_KelN_FixPoint_OpEnv_Run},
    {.id = 703, .run = mf_KelN_UnfixPoint_OpEnv_Run},
    {.id = 828, .run = mf_KelN_Dequantize_OpEnv_Run},
};

} // namespace

// constinit makes the compiler reject an initialiser that would have to run at start-up, so static
// objects elsewhere find the family complete.
constinit const OperatorFamily kConversionCpu{kOperators};

} // namespace nyxe::engine
