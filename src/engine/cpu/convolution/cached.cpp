/*
 * Runs flat convolutions of floats or bytes whose weights are stored in an order that decides
 * their kernel. cached_capacity tells from the layer's shape and that order whether a kernel
 * exists and how large the net's scratch tensor must be, and serves holds a run to that answer.
 * The run then describes the sweep, finds weights, bias and scale, and sweeps the batch items one
 * after another over the same work area. That area is the net's scratch tensor where it has room
 * for the sums, else the call's own scratch, which cached_scratch sizes.
 */
#include "engine/cpu/convolution/cached.h"

#include <algorithm>
#include <limits>

#include "engine/core/log.h"
#include "engine/cpu/convolution/layer_sweep.h"
#include "engine/cpu/convolution/weight_orders.h"

namespace nyxe::engine {
namespace {

enum Constant : std::uint32_t { kWeights, kBias };

// Rounds up to a multiple of step, which must not be 0: up(6, 4) is 9 / 4 * 4 = 8.
std::uint64_t up(std::uint64_t value, std::uint64_t step) { return (value + step - 1) / step * step; }

bool is_depthwise(const Sweep& sweep) { return sweep.channels == 1 && sweep.out_channels == 1; }
bool is_bytes(const LayerCall& call) { return call.input().type == kU8; }
// A layer without constants has order 0 here, so the weights tensor is not read before it is known
// to exist.
std::uint32_t order_of(const LayerCall& call) { return call.constants() > 0 ? call.constant(kWeights).layout : 0; }

// One channel in and out for each group outweighs the layout: such a sweep is not run as
// transformed, whatever order its weights name.
bool is_transformed(const LayerCall& call, const Sweep& sweep) {
    return !is_depthwise(sweep) && order_of(call) == kTransformedBlocks;
}

// Scratch memory of the layer's own sums.
std::uint64_t own_need(const LayerCall& call, Sweep sweep) {
    // The sweep is a copy, so this flag does not reach the caller, who must set it again before
    // the run.
    sweep.transformed = is_transformed(call, sweep);
    if (!is_bytes(call)) return float_scratch(sweep);
    // For bytes the unpacked weights follow the sums at the next multiple of 16. The byte run
    // computes the same offset, so both must change together.
    return up(byte_scratch(sweep), 16) + (sweep.transformed ? transformed_weights_size(sweep) : 0);
}

// The net's scratch tensor, or null when there is none that can be used.
const KelN_Tensor* scratch_tensor(const LayerCall& call) {
    const KelN_NetExtension* more = extension(call.net);
    if (more == nullptr || more->scratch == 0) return nullptr;
    const auto& tensor = call.net.at<KelN_Tensor>(more->scratch);
    return tensor.storage_kind != 0 && tensor.bound != 0 ? &tensor : nullptr;
}

// Call this only after serves has agreed: the tensor is used without a test for null. The
// comparison with need is the one in cached_scratch, so the call's scratch is taken just where it
// was asked for.
std::byte* work_area(const OperatorCall& call, std::uint64_t need) {
    const KelN_Tensor* tensor = scratch_tensor(call);
    return tensor->capacity >= need ? reinterpret_cast<std::byte*>(tensor->bound) : call.scratch;
}

// Whether there is a kernel for the layer, and room for it.
bool serves(const LayerCall& call) {
    const KelN_Tensor* tensor = scratch_tensor(call);
    const std::uint64_t capacity = cached_capacity(call);
    return tensor != nullptr && capacity != 0 && tensor->capacity >= capacity;
}

// Where the weights of the layer's order stand, and how many there are.
template <class T> std::uint64_t find_rows(const LayerCall& call, const Sweep& sweep, WeightRows<T>& rows) {
    // With 16 inputs and nine taps, a group of four outputs has 4 * 16 * 9 = 576 values. Six
    // outputs make one group and two single rows of 144, together 864. Seven make two groups,
    // 1152, because a rest of three is filled up to a whole group.
    const std::ptrdiff_t inputs = sweep.channels, taps = sweep.kernel_size;
    const int outputs = sweep.out_channels, rest = outputs % 4;
    if (is_depthwise(sweep)) {
        rows = {nullptr, 0, 0, taps};
        return static_cast<std::uint64_t>(sweep.groups * taps);
    }
    // Point kernels pad their inputs to an even number within a group, but not in single rows, and
    // leave a rest of three single. Five inputs and six outputs need 4 * 6 + 2 * 5 = 34 values.
    const bool points = order_of(call) == kPointBlocks;
    const std::ptrdiff_t room = points ? (inputs + 1) / 2 * 2 : inputs; // within a block
    rows = {nullptr, !points && rest == 3 ? outputs : outputs - rest, 4 * room * taps, inputs * taps};
    return static_cast<std::uint64_t>((rows.grouped + 3) / 4 * rows.group_size +
                                      (outputs - rows.grouped) * rows.single_size);
}

// Both channel counts are filled up to fours: three inputs and six outputs take 16 * 4 * 8 = 512
// values.
std::uint64_t transformed_count(const Sweep& sweep) {
    return 16 * up(static_cast<std::uint64_t>(sweep.channels), 4) *
           up(static_cast<std::uint64_t>(sweep.out_channels), 4);
}

std::uint32_t mf_KelN_Conv_Cached_Opt_FLOAT_OpEnv_KnlSlide(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    FloatSweep sweep{};
    const auto refuse = [] {
        KELN_LOG("[ERROR] Unsupported Cached-optimizing Convolution.");
        return KELN_FAIL(kNetUnsupported, "[ERROR] mf_KelN_Conv_Cached_Opt_FLOAT_OpEnv_KnlSlide");
    };
    if (!describe(call, sweep) || !serves(call)) return refuse();
    sweep.transformed = is_transformed(call, sweep);
    const std::uint64_t count = sweep.transformed ? transformed_count(sweep) : find_rows(call, sweep, sweep.weights);
    // The count goes along with the request, and a null answer is refused below before anything is
    // swept.
    sweep.weights.data = call.packed_data<float>(kWeights, count);
    if (conv.has_bias != 0) sweep.bias = call.constant_data<float>(kBias, call.output().shape[kC]);
    if (sweep.weights.data == nullptr || (conv.has_bias != 0 && sweep.bias == nullptr)) return refuse();
    // A code below 0 counts as none.
    if (static_cast<std::int32_t>(conv.activation) > 0 && !read_activation(call, conv.activation, sweep.activation))
        return refuse();
    // A top of infinity comes down to the largest finite float.
    sweep.activation.top = std::min(sweep.activation.top, std::numeric_limits<float>::max());
    std::byte* const scratch = work_area(call, own_need(call, sweep));
    for (std::uint32_t n = 0; n < call.output().shape[kN]; ++n) {
        sweep.in = batch_item<const float>(call.input(), n);
        sweep.out = batch_item<float>(call.output(), n);
        run(sweep, scratch);
    }
    return kNetOk;
}

std::uint32_t mf_KelN_Conv_Cached_Opt_U8_OpEnv_KnlSlide(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    ByteSweep sweep{};
    const auto refuse = [] {
        KELN_LOG("[ERROR] Unsupported Cached-optimizing Convolution.");
        return KELN_FAIL(kNetUnsupported, "[ERROR] mf_KelN_Conv_Cached_Opt_U8_OpEnv_KnlSlide");
    };
    // The order matters: the sweep must be described before own_need can size it, and serves must
    // pass before work_area reads the tensor. A shift above 63 would not fit a 64-bit value.
    if (!describe(call, sweep) || !serves(call) || conv.shift > 63) return refuse();
    std::byte* const scratch = work_area(call, own_need(call, sweep));
    std::int32_t weight_zero = call.constant(kWeights).zero_point & 255;
    if (conv.has_bias != 0) {
        sweep.bias = call.constant_data<std::int32_t>(kBias, call.output().shape[kC]);
        if (sweep.bias == nullptr) return refuse();
    }
    if (is_transformed(call, sweep)) {
        const auto* stored = call.packed_data<std::int16_t>(kWeights, transformed_count(sweep));
        sweep.transformed = true;
        std::byte* const memory = scratch + up(byte_scratch(sweep), 16);
        // The stored weights have their inputs filled up to fours, as transformed_count reckons,
        // so six channels are read as eight.
        const int inputs = (sweep.channels + 3) / 4 * 4;
        if (stored == nullptr || !take_transformed(stored, inputs, memory, sweep, weight_zero)) return refuse();
    } else {
        const std::uint64_t count = find_rows(call, sweep, sweep.weights);
        sweep.weights.data = call.packed_data<std::uint8_t>(kWeights, count);
        if (sweep.weights.data == nullptr) return refuse();
    }
    const std::uint32_t shift = conv.shift;
    // One multiplier, shift and weight zero point stand for all channels, hence the false. The
    // scale holds pointers to the locals shift and weight_zero, which must therefore live until
    // the last run below.
    sweep.out_scale = {&conv.multiplier, &shift, &weight_zero, false,
                       static_cast<std::uint8_t>(call.output().zero_point)};
    // Takes the first byte of the field as it lies in memory; the number is not converted.
    sweep.border_value = reinterpret_cast<const std::uint8_t&>(conv.border_value);
    for (std::uint32_t n = 0; n < call.output().shape[kN]; ++n) {
        sweep.in = batch_item<const std::uint8_t>(call.input(), n);
        sweep.out = batch_item<std::uint8_t>(call.output(), n);
        run(sweep, scratch);
    }
    return kNetOk;
}

} // namespace

std::uint64_t cached_capacity(const LayerCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const bool bytes = is_bytes(call);
    const auto is = [](std::uint32_t a, std::uint32_t b, std::uint32_t value) { return a == value && b == value; };
    const bool three = is(conv.kernel_h, conv.kernel_w, 3), one = is(conv.kernel_h, conv.kernel_w, 1);
    const bool step = is(conv.stride_h, conv.stride_w, 1), two_steps = is(conv.stride_h, conv.stride_w, 2);
    // These limits hold for floats and bytes alike; a 0 from here on makes serves refuse the
    // layer.
    if (!is(conv.dilation_h, conv.dilation_w, 1) || conv.channel_blocks != 1 || conv.border_type != kBorderConstant)
        return 0;
    // Floats can only have a border of 0, while bytes bring their own value. The signed comparison
    // lets codes below 0 through, which the float run treats as no activation.
    if (!bytes &&
        (conv.border_value != 0 || static_cast<std::int32_t>(conv.activation) > std::int32_t{kPReluActivation}))
        return 0;
    const std::uint64_t inputs = call.input().shape[kC], outputs = call.output().shape[kC];
    if (conv.groups == inputs && conv.groups == outputs) {
        // The sum is signed and has 64 bits because pads are added to an unsigned width. A width
        // of 30 with pads of 1 and 1 gives 32, so bytes need 7 * 32 + 1024 = 1248 and floats 28 *
        // 32 + 1024 = 1920.
        const auto width =
            static_cast<std::uint64_t>(std::int64_t{call.input().shape[kW]} + conv.pad_left + conv.pad_right);
        if (!three || !(step || two_steps)) return 0;
        return bytes ? 7 * up(width, 8) + 1024 : 28 * up(width, 4) + 1024;
    }
    // Depthwise layers have returned by now; any other grouping has no kernel here.
    if (conv.groups != 1) return 0;
    // Each order goes with one kernel size and stride, and a mismatch gives 0 instead of a wrong
    // reading of the weights. With kBlocks and 16 inputs, bytes need 54 * 16 + 1024 = 1888.
    switch (order_of(call)) {
    case kPointBlocks: return one && step ? 513 * 1024 : 0;
    case kBlocks: return three && step ? (bytes ? 54 : 288) * inputs + 1024 : 0;
    case kStrideTwoBlocks: return three && two_steps ? (bytes ? 156 : 672) * inputs + 1024 : 0;
    case kTransformedBlocks:
        if (!three || !step) return 0;
        return bytes ? 768 * up(inputs, 4) + 1536 * up(outputs, 4) + 1280
                     : 1536 * (up(inputs, 4) + up(outputs, 4)) + 1024;
    default: return 0;
    }
}

// Checks types, batch and groups, but not whether a kernel serves the layer; that is refused only
// at the run. Groups of 0 are caught before the remainders, which would divide by them.
std::uint32_t mf_KelN_Conv_Cached_Opt_OpEnv_Setup(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    if ((in.type != kF32 && in.type != kU8) || out.type != in.type)
        return KELN_FAIL(kNetUnsupported, "[Error] Unsupported Data Type.");
    if (in.shape[kN] != out.shape[kN])
        return KELN_FAIL(kNetInvalid, "Error: The batch size of input and output is not equal.");
    if (conv.groups == 0 || in.shape[kC] % conv.groups != 0 || out.shape[kC] % conv.groups != 0)
        return KELN_FAIL(kNetInvalid, "[ERROR]: Group convolution error.");
    return kNetOk;
}

// Asks for the whole need or for nothing, never for the difference. Only the tensor's capacity
// counts here; one that is not bound is refused by serves at the run.
std::uint64_t cached_scratch(const LayerCall& call) {
    Sweep sweep{};
    if (!describe(call, sweep)) return 0;
    const std::uint64_t need = own_need(call, sweep);
    const KelN_NetExtension* more = extension(call.net);
    const bool fits = more != nullptr && more->scratch != 0 && call.net.at<KelN_Tensor>(more->scratch).capacity >= need;
    return fits ? 0 : need;
}

// The input's type alone chooses the path, which relies on Setup having found the output's type
// equal.
std::uint32_t mf_KelN_Conv_Cached_Opt_OpEnv_Run(const OperatorCall& call) {
    return is_bytes(call) ? mf_KelN_Conv_Cached_Opt_U8_OpEnv_KnlSlide(call)
                          : mf_KelN_Conv_Cached_Opt_FLOAT_OpEnv_KnlSlide(call);
}

} // namespace nyxe::engine
