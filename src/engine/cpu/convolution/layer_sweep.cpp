/*
 * Turns a convolution layer and its tensors into the sweep that the convolution code runs.
 * describe checks the parameters against the shapes before it fills in planes, windows and border;
 * describe_planes can also be called alone. read_activation adds what happens to float sums, and
 * take_transformed replaces the weights of a byte sweep, using memory whose size
 * transformed_weights_size gives.
 */
#include "engine/cpu/convolution/layer_sweep.h"

#include <limits>

#include "engine/cpu/convolution/weight_orders.h"
#include "engine/cpu/elementwise/activation.h"

namespace nyxe::engine {
namespace {

std::int64_t output_extent(std::int64_t input, std::int64_t pads, std::int64_t kernel, std::int64_t dilation,
                           std::int64_t stride) {
    // An input of 224 with pads 2, kernel 3, dilation 1 and stride 2 gives (226 - 2 - 1) / 2 + 1 =
    // 112. A stride of zero is caught before the division.
    return stride != 0 ? (input + pads - (kernel - 1) * dilation - 1) / stride + 1 : 0;
}

// Whether the output has the size that the layer's parameters give.
bool sizes_agree(const KelN_ConvLayer& conv, const std::uint32_t* in, const std::uint32_t* out) {
    const std::int64_t reach_h = (std::int64_t{conv.kernel_h} - 1) * conv.dilation_h + 1;
    const std::int64_t reach_w = (std::int64_t{conv.kernel_w} - 1) * conv.dilation_w + 1;
    const std::int64_t pads_h = std::int64_t{conv.pad_top} + conv.pad_bottom;
    const std::int64_t pads_w = std::int64_t{conv.pad_left} + conv.pad_right;
    // The reach is compared first because division rounds towards zero: a kernel of 5 on an input
    // of 4 with stride 2 would give -1 / 2 + 1 = 1 instead of no output.
    return conv.kernel_h > 0 && conv.kernel_w > 0 && in[kH] + pads_h >= reach_h && in[kW] + pads_w >= reach_w &&
           output_extent(in[kH], pads_h, conv.kernel_h, conv.dilation_h, conv.stride_h) == out[kH] &&
           output_extent(in[kW], pads_w, conv.kernel_w, conv.dilation_w, conv.stride_w) == out[kW];
}

} // namespace

// Channels are counted within one group, so `groups` must not be zero and should divide both
// channel counts, as describe makes sure.
void describe_planes(const LayerCall& call, std::uint32_t groups, Sweep& sweep) {
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    const TensorStrides from = strides(in), to = strides(out);
    sweep.groups = static_cast<int>(groups);
    sweep.channels = static_cast<int>(in.shape[kC] / groups);
    sweep.out_channels = static_cast<int>(out.shape[kC] / groups);
    sweep.height = static_cast<int>(in.shape[kH]);
    sweep.width = static_cast<int>(in.shape[kW]);
    sweep.row_step = static_cast<std::ptrdiff_t>(from.row);
    sweep.channel_step = static_cast<std::ptrdiff_t>(from.channel);
    sweep.out_height = static_cast<int>(out.shape[kH]);
    sweep.out_width = static_cast<int>(out.shape[kW]);
    sweep.out_row_step = static_cast<std::ptrdiff_t>(to.row);
    sweep.out_channel_step = static_cast<std::ptrdiff_t>(to.channel);
}

bool describe(const LayerCall& call, Sweep& sweep) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    const std::uint64_t kernel = std::uint64_t{conv.kernel_h} * conv.kernel_w;
    // The order matters: zero groups are excluded before the remainders, and the kernel's size
    // must fit an int before describe_windows multiplies it in 32 bits.
    if (conv.groups == 0 || in.shape[kC] % conv.groups != 0 || out.shape[kC] % conv.groups != 0 ||
        kernel > std::numeric_limits<int>::max() || conv.border_type > kBorderReplicate ||
        !sizes_agree(conv, in.shape, out.shape))
        return false;
    describe_planes(call, conv.groups, sweep);
    describe_windows(conv, sweep);
    sweep.border = static_cast<Border>(conv.border_type);
    return countable(sweep);
}

bool read_activation(const LayerCall& call, std::uint32_t code, FloatActivation& activation) {
    FusedActivation fused;
    if (!FusedActivation::read(call, code, call.output().shape[kC], fused)) return false;
    activation.code = static_cast<int>(fused.kind);
    // Without ReLU6 the limit is infinity, which no sum exceeds.
    activation.top = fused.kind == Activation::kReLU6 ? 6.0F : std::numeric_limits<float>::infinity();
    activation.slopes = fused.slopes;
    return true;
}

bool take_transformed(const std::int16_t* stored, int inputs, std::byte* memory, ByteSweep& sweep, std::int32_t& zero) {
    const TransformedKernels shape{sweep.slices == 1 ? 2 : 3, inputs, sweep.channels, sweep.out_channels};
    auto* const kernels = reinterpret_cast<std::uint8_t*>(memory);
    if (!restore_kernels(shape, stored, kernels, zero)) return false;
    sweep.transformed = transforms_bytes(sweep);
    if (sweep.transformed) {
        auto* const starts = reinterpret_cast<std::int32_t*>(memory);
        // The starts are rounded up to whole blocks of four, so 10 output channels take 12 entries
        // before the pairs begin. Both overwrite the restored kernels, which is fine because they
        // are computed from `stored`.
        auto* const pairs = starts + (sweep.out_channels + 3) / 4 * 4;
        pair_inputs(shape, stored, pairs);
        start_sums(shape, stored, sweep.bias, sweep.in_zero, starts);
        // Replaced only after start_sums has read the caller's bias.
        sweep.bias = starts;
        sweep.pairs = pairs;
    } else {
        sweep.weights = {kernels, INT32_MAX, std::ptrdiff_t{4} * sweep.slices * sweep.kernel_size * sweep.channels, 0};
    }
    return true;
}

// A block of four output channels takes 16 bytes of starts, and 256 bytes for each pair of inputs,
// or 1024 with several slices. For one slice, 10 outputs and 5 inputs: 16 * 3 * (1 + 3 * 16) =
// 2352 bytes.
std::uint64_t transformed_weights_size(const Sweep& sweep) {
    const auto blocks = static_cast<std::uint64_t>(sweep.out_channels + 3) / 4;
    const auto pairs = static_cast<std::uint64_t>(sweep.channels + 1) / 2;
    return 16 * blocks * (1 + pairs * (sweep.slices == 1 ? 16 : 64));
}

} // namespace nyxe::engine
