#include "engine/layers/elementwise.h"

#include "engine/core/catalogue.h"
#include "engine/opencl/long_form.h"
#include "engine/opencl/operators.h"

namespace nyxe::engine::gpu {
namespace {

template <class... Arguments>
std::uint32_t unary(const OperatorCall& call, const char* kernel, const Arguments&... more) {
    return launch(call, kernel, items(call, call.output()), 0, call.input(), call.output(), more...);
}

// Whether a tensor can be repeated to the shape of another one. Channels may also serve as groups of equal size.
bool spreads(const KelN_Tensor& tensor, const KelN_Tensor& out) {
    for (const KelN_Axis axis : {kN, kH, kW, kD})
        if (tensor.shape[axis] != out.shape[axis] && tensor.shape[axis] != 1) return false;
    return out.shape[kC] % tensor.shape[kC] == 0;
}

} // namespace

std::uint32_t run_elu(const OperatorCall& call) { return unary(call, "elu", real(call, 8)); }
std::uint32_t run_math_function(const OperatorCall& call) {
    return unary(call, "math_function", number(call, 8), real(call, 9));
}

// Also serves HardSigmoid, which has parameters.
std::uint32_t run_hard_swish(const OperatorCall& call) {
    if (find_layer_class(call)->type != KelN_OpType::HardSigmoid) return unary(call, "hardswish");
    const auto& layer = call.layer<KelN_HardSigmoidLayer>();
    return unary(call, "hardsigmoid", layer.slope, layer.offset);
}

// ReLU and its like: of what is below zero the slope remains.
std::uint32_t run_relu(const OperatorCall& call) {
    const KelN_OpType type = find_layer_class(call)->type;
    const float bound = type == KelN_OpType::ReLU6 ? 6 : activation_of(kNoActivation).bound;
    // In the long form every layer of this kind may have slopes.
    const bool sloped = type == KelN_OpType::PReLU || (has_long_form(call.net) && call.constants() > 0);
    const int slope_count = sloped ? static_cast<int>(constant_elements(call, 0)) : 0;
    if (sloped && slope_count != 1 && slope_count < static_cast<int>(call.output().shape[kC]))
        return KELN_FAIL(kNetInvalid, "Error: a PReLU has %d slopes.", slope_count);
    return unary(call, "relu", Constant{0}, slope_count, bound);
}

std::uint32_t run_clamp(const OperatorCall& call) {
    const std::uint32_t lower = call.constants() > 1 ? 1 : 0;
    if (std::min(constant_elements(call, 0), constant_elements(call, lower)) < call.output().shape[kC])
        return KELN_FAIL(kNetInvalid, "Error: a clamp has too few bounds.");
    return unary(call, "clamp", Constant{0}, Constant{lower});
}

namespace {

std::uint32_t scale(const OperatorCall& call, bool for_elements, std::uint32_t activation_code) {
    const Activation activation = activation_of(call, activation_code);
    const bool has_bias = call.constants() > (activation.kind == kPReluActivation ? 2u : 1u); // slopes come last
    const std::uint64_t needed =
        for_elements ? std::uint64_t{planes(call.input())} * call.input().shape[kH] * call.input().shape[kW]
                     : call.input().shape[kC];
    if (constant_elements(call, 0) < needed || (has_bias && constant_elements(call, 1) < needed))
        return KELN_FAIL(kNetInvalid, "Error: a scale has too few factors.");
    return unary(call, "scale", Constant{0}, bias(has_bias), slopes(call), int{for_elements}, activation);
}

} // namespace

std::uint32_t run_scale(const OperatorCall& call) {
    constexpr std::uint32_t kForElements = 21; // word of the environment in the long form
    const bool for_elements = has_long_form(call.net) ? (&call.environment<std::uint32_t>())[kForElements] == 1
                                                      : call.constants() > 0 && call.constant(0).layout == kPlanar;
    return scale(call, for_elements, call.layer<KelN_ScaleLayer>().activation);
}

std::uint32_t run_scale_of_channels(const OperatorCall& call) {
    const bool is_scale = find_layer_class(call)->type == KelN_OpType::Scale;
    return scale(call, false, is_scale ? call.layer<KelN_ScaleLayer>().activation : std::uint32_t{kNoActivation});
}

std::uint32_t run_equal_select(const OperatorCall& call) {
    const KelN_Tensor& other = call.input(call.inputs() > 1 ? 1 : 0);
    if (!std::equal(other.shape, other.shape + 5, call.output().shape)) return kNetInvalid;
    return launch(call, "equal_select", items(call, call.output()), 0, call.input(), other, call.output());
}

// Two inputs at a time. Results in between take turns in two memories, as no kernel reads what it writes.
std::uint32_t run_eltwise(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_EltwiseLayer>();
    if (call.inputs() < 2 || layer.method > KelN_EltwiseLayer::kProductToo) return kNetInvalid;
    KelN_Tensor so_far = call.input();
    std::uint32_t result = kNetOk;
    for (std::uint32_t i = 1; i < call.inputs() && result == kNetOk; ++i) {
        const bool last = i + 1 == call.inputs();
        KelN_Tensor out = call.output();
        if (!last && !keep_tensor(call, out, i % 2)) return kNetTooSmall;
        if (!spreads(so_far, out) || !spreads(call.input(i), out))
            return KELN_FAIL(kNetInvalid, "Error: the shapes of element-wise inputs do not agree.");
        result = launch(call, "eltwise", items(call, out), 0, so_far, call.input(i), out, slopes(call),
                        static_cast<int>(layer.method % KelN_EltwiseLayer::kProductToo),
                        last ? activation_of(call, layer.activation) : activation_of(kNoActivation));
        so_far = out;
    }
    return result;
}

} // namespace nyxe::engine::gpu
