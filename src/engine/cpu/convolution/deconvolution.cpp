// Transposed convolutions. Output rows and columns that lie a stride apart take the same taps of the kernel, so each
// such phase is a convolution of its own, with a part of the kernel turned around. None overlaps another.
#include "engine/cpu/convolution/deconvolution.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "engine/core/log.h"
#include "engine/cpu/convolution/layer_sweep.h"

namespace nyxe::engine {
namespace {

// One phase along one axis.
struct Phase {
    int first, count; // in the output, a stride apart
    // The window has taps places, tap_step inputs apart. Its first place takes the kernel's
    // last_tap, and each further one the tap taps_between lower. for_phases uses none of these but
    // the count when taps is 0.
    int taps, tap_step, last_tap, taps_between;
    int before; // how far the first window begins outside of the input
};

// Solves place = input * stride + tap * dilation for the phase's first output. With kernel 4,
// stride 2, dilation 1 and pad 1, phase 0 has place 1: tap 3 meets input -1 and tap 1 meets input
// 0, so taps is 2, last_tap 3 and before 1. Phase 1 has place 2 and takes tap 2 of input 0 and tap
// 0 of input 1, so before is 0.
Phase phase_of(int phase, int output, int pad, int kernel, int stride, int dilation) {
    // Stride 4 and dilation 6 share 2, so the taps of one phase lie 2 apart and their inputs 3
    // apart: both steps come to 12 places.
    const int common = std::gcd(stride, dilation);
    Phase result{phase, (output - phase + stride - 1) / stride, 0, dilation / common, 0, stride / common, 0};
    const int place = phase + pad; // in the result before its pads are cut
    // Looks for the lowest tap that falls on a whole input. Remainders repeat after taps_between
    // taps, so when none of those fits, no later one does. A negative difference works too, as its
    // remainder is 0 just when the stride divides it.
    int tap = 0;
    while (tap < kernel && tap < result.taps_between && (place - tap * dilation) % stride != 0) ++tap;
    if (tap >= kernel || tap >= result.taps_between) return result; // nothing reaches these
    result.taps = (kernel - 1 - tap) / result.taps_between + 1;
    result.last_tap = tap + (result.taps - 1) * result.taps_between;
    // The division is exact, since the loop stopped at a multiple of the stride. It gives the
    // input under the lowest tap, which is the window's last place.
    result.before = (result.taps - 1) * result.tap_step - (place - tap * dilation) / stride;
    return result;
}

// Whether two phases take the same input, so that they can be summed side by side.
bool pair_up(const Phase& a, const Phase& b) {
    // With kernel 4, stride 2, no pad and an even output, both phases have 2 taps and before 1, so
    // they pair up. A pad of 1 makes before 1 and 0, and they run apart.
    return a.taps > 0 && a.taps == b.taps && a.before == b.before && a.count == b.count;
}

template <class Each> bool has_slopes(const Each& layer) {
    if constexpr (requires { layer.activation; }) return layer.activation.slopes != nullptr;
    return false;
}

// Calls use(sweep, first row, first column) for each phase.
template <class Each, class Use> void for_phases(const LayerCall& call, const Each& layer, Use&& use) {
    const auto& conv = call.layer<KelN_DeConvLayer>();
    const auto number = [](std::uint32_t value) { return static_cast<int>(value); };
    const int stride_y = number(conv.stride_h), stride_x = number(conv.stride_w), width = number(conv.kernel_w);
    const auto columns_of = [&](int x) {
        return phase_of(x, layer.out_width, conv.pad_left, width, stride_x, number(conv.dilation_w));
    };
    // A pair runs as one sweep with twice the output channels. Slopes go by output channel, so a
    // layer that has them keeps its phases apart. The width test makes sure that there is a second
    // phase.
    const bool pairs =
        stride_x == 2 && layer.out_width > 1 && pair_up(columns_of(0), columns_of(1)) && !has_slopes(layer);
    // An output shorter than the stride has fewer phases: 3 rows at stride 4 make 3, as a fourth
    // would begin outside of the output.
    for (int y = 0; y < std::min(stride_y, layer.out_height); ++y) {
        const Phase rows =
            phase_of(y, layer.out_height, conv.pad_top, number(conv.kernel_h), stride_y, number(conv.dilation_h));
        for (int x = 0; x < (pairs ? 1 : std::min(stride_x, layer.out_width)); ++x) {
            const Phase columns = columns_of(x);
            Each sweep = layer;
            if (pairs) {
                sweep.out_channels *= 2;
                // How far the second phase's taps lie behind the first's in the kernel. With
                // kernel 4, stride 2 and no pad they begin at taps 3 and 2, which gives 1.
                sweep.pair_weight = columns_of(1).last_tap - columns.last_tap;
            }
            sweep.out_height = rows.count;
            sweep.out_width = columns.count;
            sweep.out_row_step = layer.out_row_step * stride_y;
            sweep.out_column_step = stride_x;
            // A stride wider than the kernel leaves gaps: with kernel 2, stride 3 and no pad, no
            // tap reaches place 2. Its outputs still have to be written, so the phase is swept
            // without input channels.
            if (rows.taps == 0 || columns.taps == 0) {
                sweep.channels = 0; // the bias remains
                sweep.taps = kernel_taps(1, 1);
            } else {
                // Negative steps read the kernel from its end, so the weights need no turned copy.
                // For a 4x4 kernel at stride 2 and pad 1, the first phase starts at 3 * 4 + 3 = 15
                // and steps by -8 and -2, which takes taps 15, 13, 7 and 5.
                sweep.taps = {rows.taps,
                              columns.taps,
                              rows.tap_step,
                              columns.tap_step,
                              rows.last_tap * width + columns.last_tap,
                              -rows.taps_between * width,
                              -columns.taps_between};
                // Pads may cut so much that the first window begins within the input.
                const int skipped_rows = std::clamp(-rows.before, 0, layer.height);
                // With kernel 2, stride 2 and pad 3, before is -1 and the first output takes input
                // 1. The clamp keeps the remaining width from falling below 0.
                const int skipped_columns = std::clamp(-columns.before, 0, layer.width);
                sweep.top = std::max(rows.before, 0);
                sweep.left = std::max(columns.before, 0);
                sweep.height -= skipped_rows;
                sweep.width -= skipped_columns;
                if constexpr (requires { sweep.in; }) sweep.in += skipped_rows * layer.row_step + skipped_columns;
            }
            use(sweep, y, x);
        }
    }
}

// Fills the fields that floats and bytes share, and returns false for a layer that can't run. The
// checks have to come before for_phases, since phase_of divides by the stride and counts in int.
bool describe_deconvolution(const LayerCall& call, Sweep& sweep) {
    const auto& conv = call.layer<KelN_DeConvLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    // Two factors of this size make at most 1 << 24, so kernel_h * kernel_w and tap * dilation fit
    // into an int.
    constexpr std::uint32_t kMost = 1 << 12; // of kernels, strides and dilations
    const std::uint32_t small[] = {conv.kernel_h, conv.kernel_w,   conv.stride_h,
                                   conv.stride_w, conv.dilation_h, conv.dilation_w};
    const auto fits = [](std::uint32_t extent) { return extent <= 1U << 24; };
    if (conv.groups == 0 || in.shape[kC] % conv.groups != 0 || out.shape[kC] % conv.groups != 0 ||
        std::any_of(std::begin(small), std::end(small), [](std::uint32_t n) { return n == 0 || n > kMost; }) ||
        !std::all_of(in.shape, in.shape + 4, fits) || !std::all_of(out.shape, out.shape + 4, fits) ||
        conv.pad_top < 0 || conv.pad_left < 0 || conv.pad_top > 1 << 24 || conv.pad_left > 1 << 24)
        return false;
    describe_planes(call, conv.groups, sweep);
    sweep.kernel_size = static_cast<int>(conv.kernel_h * conv.kernel_w);
    bool countable_phases = true;
    // Nothing runs in this walk; a single phase that isn't countable refuses the whole layer.
    for_phases(call, sweep, [&](const Sweep& phase, int, int) { countable_phases &= countable(phase); });
    return countable_phases;
}

enum Constant : std::uint32_t { kWeights, kBias };

// Constant weights stand as [output][input][rows][columns] in each group. A second input holds them the other way
// round.
std::uint32_t find_weights(const OperatorCall& call, FloatSweep& sweep) {
    const std::ptrdiff_t kernel = std::ptrdiff_t{sweep.channels} * sweep.kernel_size;
    const std::int64_t count = kernel * sweep.out_channels * sweep.groups;
    sweep.weights = {nullptr, 0, 0, kernel};
    if (call.inputs() == 1) {
        sweep.weights.data = call.constant_data<float>(kWeights, static_cast<std::uint64_t>(count));
        return sweep.weights.data != nullptr ? std::uint32_t{kNetOk}
                                             : KELN_FAIL(kNetInvalid, "[ERROR] The deconvolution lacks weights.");
    }
    const KelN_Tensor& source = call.input(1);
    const std::uint32_t* shape = source.shape;
    const std::uint64_t actual = std::uint64_t{shape[kN]} * shape[kC] * shape[kH] * shape[kW];
    if (source.type != kF32 || actual != static_cast<std::uint64_t>(count) ||
        std::uint64_t{shape[kH]} * shape[kW] != static_cast<std::uint64_t>(sweep.kernel_size)) {
        KELN_LOG("[ERROR] The Parameters of deconvolution are wrong (weight size:%d vs %d).\n",
                 static_cast<int>(actual), static_cast<int>(count));
        return KELN_FAIL(kNetInvalid, "Error: mf_KelN_Neon_Transpose_for_Dynamic_Weight.");
    }
    sweep.weights.data = batch_item<const float>(source, 0);
    sweep.weights.single_size = static_cast<std::ptrdiff_t>(strides(source).channel);
    // The second input goes by input channel first, so out_channels kernels lie between one
    // input's kernel for an output and the next input's.
    sweep.weights.kernel_step = sweep.weights.single_size * sweep.out_channels;
    return kNetOk;
}

// The phases of one group after the other, since the weights of a second input go by groups too.
void run_phases(const OperatorCall& call, const FloatSweep& layer) {
    // Constant weights have a kernel_step of 0, and their groups stay together in each sweep.
    // Otherwise each group is swept alone: with 3 channels and 4 out_channels in a group, group 1
    // starts at input channel 3, output channel 4 and 3 * 4 = 12 kernels into the weights.
    const bool turned = layer.weights.kernel_step != 0;
    for (int group = 0; group < (turned ? layer.groups : 1); ++group) {
        FloatSweep part = layer;
        if (turned) {
            part.groups = 1;
            part.in += group * layer.channels * layer.channel_step;
            part.out += group * layer.out_channels * layer.out_channel_step;
            part.weights.data += group * layer.channels * layer.weights.kernel_step;
            if (part.bias != nullptr) part.bias += group * layer.out_channels;
            if (part.activation.slopes != nullptr) part.activation.slopes += group * layer.out_channels;
        }
        for_phases(call, part, [&](FloatSweep& phase, int y, int x) {
            // This takes the layer's row step, because the phase's own is already multiplied by
            // the stride.
            phase.out += y * layer.out_row_step + x;
            run(phase, call.scratch);
        });
    }
}

std::uint32_t run_floats(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_DeConvLayer>();
    if (call.inputs() > 2)
        return KELN_FAIL(kNetInvalid, "[ERROR] The number of inputs (%d) in deconvolution.\n",
                         static_cast<int>(call.inputs()));
    FloatSweep sweep{};
    // This has to come first, as find_weights reckons with the channels, groups and kernel_size
    // that it sets.
    if (!describe_deconvolution(call, sweep)) return kNetInvalid;
    if (const std::uint32_t result = find_weights(call, sweep); result != kNetOk) return result;
    const auto refuse = [](const char* reason) {
        KELN_LOG("%s", reason);
        return KELN_FAIL(kNetInvalid, "Error: mf_KelN_DeConv_FLOAT_OpEnv_KnlSlide.");
    };
    const std::uint32_t outputs = call.output().shape[kC];
    if (conv.has_bias != 0) sweep.bias = call.constant_data<float>(kBias, outputs);
    if (conv.has_bias != 0 && sweep.bias == nullptr) return refuse("[ERROR] The deconvolution lacks its bias.");
    std::uint32_t activation;
    std::memcpy(&activation, conv.activation, sizeof activation);
    if (!read_activation(call, activation, sweep.activation)) {
        return refuse("Error: mf_KelN_Neon_Relu_For_NonReluOp_FL in deconvolution.");
    }
    for (std::uint32_t n = 0; n < call.output().shape[kN]; ++n) {
        sweep.in = batch_item<const float>(call.input(), n);
        sweep.out = batch_item<float>(call.output(), n);
        run_phases(call, sweep);
    }
    return kNetOk;
}

std::uint32_t run_bytes(const OperatorCall& call) {
    const auto& conv = call.layer<KelN_DeConvLayer>();
    ByteSweep sweep{};
    if (!describe_deconvolution(call, sweep) || conv.shift > 63) return kNetInvalid;
    const std::uint32_t outputs = call.output().shape[kC];
    const std::ptrdiff_t kernel = std::ptrdiff_t{sweep.channels} * sweep.kernel_size;
    sweep.weights = {call.constant_data<std::uint8_t>(kWeights, static_cast<std::uint64_t>(kernel) * outputs), 0, 0,
                     kernel};
    if (conv.has_bias != 0) sweep.bias = call.constant_data<std::int32_t>(kBias, outputs);
    if (sweep.weights.data == nullptr || (conv.has_bias != 0 && sweep.bias == nullptr))
        return KELN_FAIL(kNetInvalid, "[ERROR] The deconvolution lacks weights.");
    // out_scale keeps the address of this copy, so it has to live until the last phase has run.
    const std::uint32_t shift = conv.shift;
    sweep.out_scale = {&conv.multiplier, &shift, &call.constant(kWeights).zero_point, false,
                       static_cast<std::uint8_t>(call.output().zero_point)};
    // Places outside of the input must add nothing to the sum, and the zero point is the byte that
    // stands for 0.
    sweep.border_value = static_cast<std::uint8_t>(call.input().zero_point);
    sweep.in_zero = sweep.border_value;
    for (std::uint32_t n = 0; n < call.output().shape[kN]; ++n) {
        sweep.in = batch_item<const std::uint8_t>(call.input(), n);
        sweep.out = batch_item<std::uint8_t>(call.output(), n);
        for_phases(call, sweep, [&](ByteSweep& phase, int y, int x) {
            phase.out += y * sweep.out_row_step + x;
            run(phase, call.scratch);
        });
    }
    return kNetOk;
}

} // namespace

std::uint32_t mf_KelN_DeConv_OpEnv_Setup(const OperatorCall& call) {
    const KelN_Tensor& in = call.input();
    if ((in.type != kF32 && in.type != kU8) || call.output().type != in.type)
        return KELN_FAIL(kNetUnsupported, "Error: Unsupported data element type.");
    const char* const failed =
        in.type == kF32 ? "Error: mf_KelN_DeConv_FLOAT_OpEnv_KnlSlide." : "Error: mf_KelN_DeConv_Quant_OpEnv_KnlSlide.";
    // The runs step through the items of both batches with one counter that ends at the output's
    // size, so the sizes have to agree.
    if (in.shape[kN] != call.output().shape[kN]) return KELN_FAIL(kNetInvalid, "%s", failed);
    const std::uint32_t groups = call.layer<KelN_DeConvLayer>().groups;
    if (Sweep sweep{}; !describe_deconvolution(call, sweep)) {
        if (groups != 0)
            KELN_LOG("InCh/group: %d, OutCh/group: %d\n", static_cast<int>(in.shape[kC] % groups),
                     static_cast<int>(call.output().shape[kC] % groups));
        return KELN_FAIL(kNetInvalid, "%s", failed);
    }
    return kNetOk;
}

std::uint64_t deconvolution_scratch(const LayerCall& call) {
    Sweep sweep{};
    if (!describe_deconvolution(call, sweep)) return 0;
    std::uint64_t most = 0;
    // Phases run one after the other in the same scratch, so the largest need counts, not the sum.
    for_phases(call, sweep, [&](const Sweep& phase, int, int) {
        most = std::max<std::uint64_t>(most, call.input().type == kU8 ? byte_scratch(phase) : float_scratch(phase));
    });
    return most;
}

// Takes bytes as well, despite its name. Whatever isn't kU8 goes to the floats, which relies on
// mf_KelN_DeConv_OpEnv_Setup having refused all other types.
std::uint32_t mf_KelN_DeConv_FLOAT_OpEnv_KnlSlide(const OperatorCall& call) {
    return call.input().type == kU8 ? run_bytes(call) : run_floats(call);
}

} // namespace nyxe::engine
