#include "engine/cpu/convolution/layer_sweep.h"

#include <limits>

#include "engine/cpu/elementwise/activation.h"

namespace nyxe::engine {
namespace {

std::int64_t output_extent(std::int64_t input, std::int64_t pads, std::int64_t kernel, std::int64_t dilation,
                           std::int64_t stride) {
    return stride != 0 ? (input + pads - (kernel - 1) * dilation - 1) / stride + 1 : 0;
}

// Whether the output has the size that the layer's parameters give.
bool sizes_agree(const KelN_ConvLayer& conv, const std::uint32_t* in, const std::uint32_t* out) {
    const std::int64_t reach_h = (std::int64_t{conv.kernel_h} - 1) * conv.dilation_h + 1;
    const std::int64_t reach_w = (std::int64_t{conv.kernel_w} - 1) * conv.dilation_w + 1;
    const std::int64_t pads_h = std::int64_t{conv.pad_top} + conv.pad_bottom;
    const std::int64_t pads_w = std::int64_t{conv.pad_left} + conv.pad_right;
    return conv.kernel_h > 0 && conv.kernel_w > 0 && in[kH] + pads_h >= reach_h && in[kW] + pads_w >= reach_w &&
           output_extent(in[kH], pads_h, conv.kernel_h, conv.dilation_h, conv.stride_h) == out[kH] &&
           output_extent(in[kW], pads_w, conv.kernel_w, conv.dilation_w, conv.stride_w) == out[kW];
}

} // namespace

bool describe(const LayerCall& call, Sweep& sweep) {
    const auto& conv = call.layer<KelN_ConvLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    const std::uint64_t kernel = std::uint64_t{conv.kernel_h} * conv.kernel_w;
    if (conv.groups == 0 || in.shape[kC] % conv.groups != 0 || out.shape[kC] % conv.groups != 0 ||
        kernel > std::numeric_limits<int>::max() || conv.border_type > kBorderReplicate ||
        !sizes_agree(conv, in.shape, out.shape))
        return false;
    const auto number = [](std::uint32_t value) { return static_cast<int>(value); };
    sweep.groups = number(conv.groups);
    sweep.channels = number(in.shape[kC] / conv.groups);
    sweep.out_channels = number(out.shape[kC] / conv.groups);
    sweep.height = number(in.shape[kH]);
    sweep.width = number(in.shape[kW]);
    const TensorStrides from = strides(in), to = strides(out);
    sweep.row_step = static_cast<std::ptrdiff_t>(from.row);
    sweep.channel_step = static_cast<std::ptrdiff_t>(from.channel);
    sweep.border = static_cast<Border>(conv.border_type);
    sweep.top = conv.pad_top;
    sweep.left = conv.pad_left;
    sweep.stride_y = number(conv.stride_h);
    sweep.stride_x = number(conv.stride_w);
    sweep.taps =
        kernel_taps(number(conv.kernel_h), number(conv.kernel_w), number(conv.dilation_h), number(conv.dilation_w));
    sweep.kernel_size = number(static_cast<std::uint32_t>(kernel));
    sweep.out_height = number(out.shape[kH]);
    sweep.out_width = number(out.shape[kW]);
    sweep.out_row_step = static_cast<std::ptrdiff_t>(to.row);
    sweep.out_channel_step = static_cast<std::ptrdiff_t>(to.channel);
    return countable(sweep);
}

bool read_activation(const LayerCall& call, std::uint32_t code, FloatActivation& activation) {
    FusedActivation fused;
    if (!FusedActivation::read(call, code, call.output().shape[kC], fused)) return false;
    activation.code = static_cast<int>(fused.kind);
    activation.top = fused.kind == Activation::kReLU6 ? 6.0F : std::numeric_limits<float>::infinity();
    activation.slopes = fused.slopes;
    return true;
}

} // namespace nyxe::engine
