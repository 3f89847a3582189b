#include "engine/cpu/arrangement/joining.h"

#include "engine/core/log.h"
#include "engine/cpu/arrangement/move.h"
#include "engine/cpu/elementwise/activation.h"
#include "engine/cpu/elementwise/fixed_point.h"
#include "engine/layers/arrangement.h"

namespace nyxe::engine {
namespace {

// Brings the bytes of input `index` to the scale of the output.
std::uint32_t place(const OperatorCall& call, const Grid<std::uint8_t>& out, const Grid<const std::uint8_t>& in,
                    std::uint32_t index, std::int32_t zero_in) {
    const auto& layer = call.layer<KelN_ConcatLayer>();
    if (index >= std::size(layer.multipliers) || layer.shift > kMostFractionBits)
        return KELN_FAIL(kNetInvalid, "[ERROR] No multiplier for input %u of the concat.", index);
    const std::int64_t factor = layer.multipliers[index], zero_out = zero_point(call.output());
    map_bytes(out, in,
              [&](int q) { return to_byte(without_fraction((q - zero_in) * factor, layer.shift) + zero_out); });
    return kNetOk;
}

std::uint32_t place(const OperatorCall&, const Grid<float>& out, const Grid<const float>& in, std::uint32_t,
                    std::int32_t) {
    move_elements(Grid<std::uint32_t>{reinterpret_cast<std::uint32_t*>(out.data), out.extent, out.step},
                  Grid<const std::uint32_t>{reinterpret_cast<const std::uint32_t*>(in.data), in.extent, in.step});
    return kNetOk;
}

bool fits_beside(const Extents& part, const Extents& whole, GridAxis axis) {
    for (int a = 0; a < kGridAxes; ++a)
        if (a == axis ? part[a] > whole[a] : part[a] != whole[a]) return false;
    return true;
}

// The first constant of a concat may follow its inputs.
template <class T> Grid<const T> constant_piece(const OperatorCall& call) {
    const auto [n, c, h, w, d] = call.constant(0).shape;
    const Extents extent{n, c, d, h, w};
    const T* values = call.constant_data<T>(0, std::uint64_t{n} * c * h * w * d);
    return values != nullptr ? dense(values, extent) : Grid<const T>{};
}

template <class T> std::uint32_t join(const OperatorCall& call, GridAxis axis, bool joins_constant) {
    const auto out = grid<T>(call.output());
    std::ptrdiff_t start = 0;
    for (std::uint32_t i = 0; i < call.inputs() + (joins_constant ? 1 : 0); ++i) {
        const bool is_constant = i == call.inputs();
        const KelN_Tensor& tensor = is_constant ? call.constant(0) : call.input(i);
        const auto in = is_constant ? constant_piece<T>(call) : grid<const T>(tensor);
        if (in.data == nullptr || !fits_beside(in.extent, out.extent, axis) ||
            start + in.extent[axis] > out.extent[axis])
            return KELN_FAIL(kNetInvalid, "[ERROR]: mf_KelN_Concat_Neon_FL for Channel.");
        const Grid<T> part = out.part(axis, start, in.extent[axis]);
        if (const std::uint32_t code = place(call, part, in, i, zero_point(tensor)); code != kNetOk) return code;
        start += in.extent[axis];
    }
    return start == out.extent[axis] ? kNetOk : kNetInvalid;
}

std::uint32_t activate(const OperatorCall& call) {
    FusedActivation activation;
    if (!FusedActivation::read(call, call.layer<KelN_ConcatLayer>().activation, call.output().shape[kC], activation))
        return KELN_FAIL(kNetInvalid, "Error: mf_KelN_Neon_Relu_For_NonReluOp_FL in concat.");
    if (activation.kind != Activation::kNone)
        activation.apply(grid<float>(call.output()), [](const auto& whole) { return whole; });
    return kNetOk;
}

// Output channel 2 c + i is channel c of input i.
template <class T> std::uint32_t join_alternating(const OperatorCall& call) {
    const auto out = grid<T>(call.output());
    for (std::uint32_t i = 0; i < 2; ++i) {
        const auto in = grid<const T>(call.input(i));
        Grid<T> every_second = out.part(kChannel, i, out.extent[kChannel] / 2);
        every_second.step[kChannel] *= 2;
        if (!same_shape(every_second, in))
            return KELN_FAIL(kNetInvalid, "[ERROR] mf_KelN_ShuffleChannelConcat_Neon_FL");
        if (const std::uint32_t code = place(call, every_second, in, i, zero_point(call.input(i))); code != kNetOk)
            return code;
    }
    return kNetOk;
}

} // namespace

std::uint32_t mf_KelN_Concat_OpEnv_Run(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_ConcatLayer>();
    if (layer.axis > kW) return KELN_FAIL(kNetUnsupported, "[ERROR] The unsupported axis of concat (%u).", layer.axis);
    const GridAxis axis = kAxisOfField[layer.axis];
    const bool joins_constant = KelN_Concat_JoinsConstant(call);
    if (joins_constant && call.constants() == 0) return KELN_FAIL(kNetInvalid, "[ERROR] The concat has no constant.");
    if (all_are(kU8, call)) return join<std::uint8_t>(call, axis, joins_constant);
    if (!all_are(kF32, call)) return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported data type in concat.");
    const std::uint32_t code = join<float>(call, axis, joins_constant);
    return code == kNetOk ? activate(call) : code;
}

std::uint32_t mf_KelN_ShuffleChannelConcat_OpEnv_Run(const OperatorCall& call) {
    const std::uint32_t axis = call.layer<KelN_ConcatLayer>().axis;
    if (axis > kH) return KELN_FAIL(kNetUnsupported, "Error: invalid concat_axis");
    if (axis != kC) return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Axis (%u) in ShuffleChannelConcat.", axis);
    if (call.inputs() != 2)
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported input number (%u) in ShuffleChannelConcat.",
                         call.inputs());
    if (all_are(kF32, call)) return join_alternating<float>(call);
    if (all_are(kU8, call)) return join_alternating<std::uint8_t>(call);
    return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported Data Type (%u) in ShuffleChannelConcat", call.input().type);
}

std::uint32_t mf_KelN_Slice_OpEnv_Run(const OperatorCall& call) {
    const std::uint32_t field = call.layer<KelN_SliceLayer>().axis;
    if (!all_are(call.input().type, call)) return KELN_FAIL(kNetUnsupported, "Error: Unsupported Data Type.");
    if (field > kD) return KELN_FAIL(kNetInvalid, "Dims: %d,  Axis: %d", 3, static_cast<int>(field) - 1);
    const GridAxis axis = kAxisOfField[field];
    return with_element_of(call.input(), [&](auto element) -> std::uint32_t {
        using T = decltype(element);
        const auto in = grid<const T>(call.input());
        std::ptrdiff_t start = 0;
        for (std::uint32_t i = 0; i < call.outputs(); ++i) {
            const auto out = grid<T>(call.output(i));
            if (!fits_beside(out.extent, in.extent, axis) || start + out.extent[axis] > in.extent[axis])
                return KELN_FAIL(kNetInvalid, "Error: mf_KelN_Slice_C_FL.");
            copy_gaps(call.output(i), call.input());
            move_elements(out, in.part(axis, start, out.extent[axis]));
            start += out.extent[axis];
        }
        return kNetOk;
    });
}

} // namespace nyxe::engine
