/*
 * Works out output shapes for convolutions, poolings and inner products, and sets starting values
 * for most of their records. Axis holds the arithmetic of a window along one dimension, and Pads
 * refers to the two pad fields of that dimension in the layer. A rule first settles the pads,
 * which writes them into the record, and then computes the extents from them; that order matters.
 * KelN_Pooling_ComputePads works the other way round: it reads the finished output shape to find
 * the pads that the windows really need, so the shape rule has to run before it.
 */
#include "engine/layers/convolution.h"

#include <algorithm>

namespace nyxe::engine {
namespace {

// One axis of a window that walks over an input. 64 bits, because files state the numbers.
struct Axis {
    // The dilation defaults to 1 for poolings, which have none.
    std::int64_t input, kernel, stride, dilation = 1;

    // The elements from the first to the last that a window touches: a kernel of 3 with dilation 2
    // spans 5.
    std::int64_t reach() const { return (kernel - 1) * dilation + 1; }
    // A stride of 0 counts as no step at all, which leaves a single window and avoids the
    // division.
    std::int64_t steps(std::int64_t distance) const { return stride != 0 ? distance / stride : 0; }
    // The first window plus the steps that fit behind it. An input of 224 with a kernel of 7, a
    // stride of 2 and 6 pads in sum gives (224 + 6 - 7) / 2 + 1 = 112.
    std::int64_t output(std::int64_t pads) const { return steps(input + pads - reach()) + 1; }

    // Pads that give an output of the input's size over the stride, the smaller half in front.
    std::int64_t same_pads() const {
        // The last window starts at the last multiple of the stride within the input, so `rest`
        // elements, or a full stride, are left for it, and pads supply what it lacks. For a kernel
        // of 3 and a stride of 2, an input of 224 needs 1 pad and gives 112; an input of 225 needs
        // 2 and gives 113. A window shorter than what is left needs none.
        const std::int64_t rest = stride != 0 ? input % stride : 0;
        return std::max<std::int64_t>(0, reach() - (rest != 0 ? rest : stride));
    }
};

// Holds references, not copies: set and apply change the layer itself, and the record has to
// outlive this object.
struct Pads {
    std::int32_t& front;
    std::int32_t& back;

    std::int64_t sum() const { return std::int64_t{front} + back; }
    // An odd total puts the larger half behind: 3 becomes 1 in front and 2 behind.
    void set(std::int64_t total) {
        front = static_cast<std::int32_t>(total / 2);
        back = static_cast<std::int32_t>(total - total / 2);
    }
    // Modes other than these two leave the pads as the layer states them.
    void apply(std::uint32_t mode, const Axis& axis) {
        if (mode == kPadSame) set(axis.same_pads());
        if (mode == kPadNone) set(0);
    }
};

// A window larger than its padded input can give a negative size. It becomes 0 here, where a plain
// cast would turn it into a huge extent; sizes above INT32_MAX are cut to that.
std::uint32_t extent(std::int64_t value) {
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(value, 0, INT32_MAX));
}

bool has(const LayerCall& call, std::uint32_t least_inputs, std::uint32_t most_inputs) {
    return call.inputs() >= least_inputs && call.inputs() <= most_inputs && call.outputs() == 1;
}

void set_ones(std::initializer_list<std::uint32_t*> values) {
    for (std::uint32_t* value : values) *value = 1;
}

// Ones make an untouched record a 1x1 window that moves by one element. Pads and pad_mode are not
// set here.
template <class Record> void convolution_defaults(KelN_Layer& layer) {
    auto& conv = reinterpret_cast<Record&>(layer);
    set_ones({&conv.groups, &conv.channels, &conv.kernel_h, &conv.kernel_w, &conv.stride_h, &conv.stride_w,
              &conv.dilation_h, &conv.dilation_w});
    // Not every record has this field. The check lets the same template serve those without it.
    if constexpr (requires { conv.channel_blocks; }) conv.channel_blocks = 1;
}

// Works for any record that names its fields this way, as the 2-D and 3-D convolutions do.
template <class Record> Axis rows(const LayerCall& call) {
    const auto& p = call.layer<Record>();
    return {call.input().shape[kH], p.kernel_h, p.stride_h, p.dilation_h};
}

template <class Record> Axis columns(const LayerCall& call) {
    const auto& p = call.layer<Record>();
    return {call.input().shape[kW], p.kernel_w, p.stride_w, p.dilation_w};
}

// Has to run before an output size is computed. The pads of kPadSame depend on the input's
// extents, so they are worked out again on each call.
template <class Record> void apply_pad_mode(const LayerCall& call) {
    auto& p = call.layer<Record>();
    Pads{p.pad_top, p.pad_bottom}.apply(p.pad_mode, rows<Record>(call));
    Pads{p.pad_left, p.pad_right}.apply(p.pad_mode, columns<Record>(call));
}

// Up to three inputs are accepted, but the first alone decides the shape. The output's depth is
// not written.
std::uint32_t infer_convolution(const LayerCall& call) {
    auto& conv = call.layer<KelN_ConvLayer>();
    if (!has(call, 1, 3) || conv.pad_mode > kPadGivenToo) return kNetInvalid;
    apply_pad_mode<KelN_ConvLayer>(call);
    std::uint32_t* shape = call.output().shape;
    shape[kN] = call.input().shape[kN];
    shape[kC] = conv.channels;
    // The pads are added in 64 bits, because two 32-bit ones from a file could overflow.
    shape[kH] = extent(rows<KelN_ConvLayer>(call).output(std::int64_t{conv.pad_top} + conv.pad_bottom));
    shape[kW] = extent(columns<KelN_ConvLayer>(call).output(std::int64_t{conv.pad_left} + conv.pad_right));
    return kNetOk;
}

// Turns the convolution's sum around: the first window spans its reach, each further input element
// adds a stride, and the pads are cut off. An input of 112 with a kernel of 4, a stride of 2, one
// pad on either side and no extras gives 4 + 111 * 2 - 2 = 224.
std::uint32_t infer_deconvolution(const LayerCall& call) {
    auto& conv = call.layer<KelN_DeConvLayer>();
    if (!has(call, 1, 2) || conv.pad_mode > kPadGivenToo) return kNetInvalid;
    apply_pad_mode<KelN_DeConvLayer>(call);
    const Axis h = rows<KelN_DeConvLayer>(call);
    const Axis w = columns<KelN_DeConvLayer>(call);
    std::uint32_t* shape = call.output().shape;
    shape[kN] = call.input().shape[kN];
    shape[kC] = conv.channels;
    shape[kH] =
        extent(h.reach() + (h.input - 1) * h.stride - conv.pad_top - conv.pad_bottom + conv.extra_h + conv.extra_h2);
    shape[kW] =
        extent(w.reach() + (w.input - 1) * w.stride - conv.pad_left - conv.pad_right + conv.extra_w + conv.extra_w2);
    return kNetOk;
}

std::uint32_t infer_convolution_3d(const LayerCall& call) {
    auto& conv = call.layer<KelN_Conv3DLayer>();
    if (!has(call, 1, 1) || conv.pad_mode > kPadGivenToo) return kNetInvalid;
    apply_pad_mode<KelN_Conv3DLayer>(call);
    // apply_pad_mode covers height and width; the depth has fields of its own and is handled here
    // in the same way.
    const Axis depth{call.input().shape[kD], conv.kernel_d, conv.stride_d, conv.dilation_d};
    Pads front{conv.pad_front, conv.pad_back};
    front.apply(conv.pad_mode, depth);
    std::uint32_t* shape = call.output().shape;
    shape[kN] = call.input().shape[kN];
    shape[kC] = conv.channels;
    shape[kH] = extent(rows<KelN_Conv3DLayer>(call).output(std::int64_t{conv.pad_top} + conv.pad_bottom));
    shape[kW] = extent(columns<KelN_Conv3DLayer>(call).output(std::int64_t{conv.pad_left} + conv.pad_right));
    shape[kD] = extent(depth.output(front.sum()));
    return kNetOk;
}

// How a pooled size is rounded. Rules 2 to 4 follow the ceiling flag. kByPadMode and numbers above
// 4 round down and take their pads from pad_mode.
enum SizeRule : std::uint32_t { kRoundsUp = 0, kByPadMode = 1, kByCeilingFlag = 2, kLastByCeilingFlag = 4 };

// An axis of a pooled output. `any_pad` looks at all axes.
std::uint32_t pooled(const Axis& axis, Pads pads, std::uint32_t rule, bool ceiling, bool any_pad) {
    // Adding stride - 1 below rounds up: an input of 6 with a kernel of 3 and a stride of 2 gives
    // 3 instead of 2. kRoundsUp may then drop a window. With an input of 4, one pad on either
    // side, a kernel of 2 and a stride of 3, the size is 3, but the last window would start at 6,
    // beyond 4 + 1, so 2 remain.
    const bool rounds_up = rule == kRoundsUp || (rule >= kByCeilingFlag && rule <= kLastByCeilingFlag && ceiling);
    const std::int64_t distance = axis.input + pads.sum() - axis.kernel;
    std::int64_t size = axis.steps(distance + (rounds_up ? axis.stride - 1 : 0)) + 1;
    // The last window has to start within the input or the pads in front of it.
    if (rule == kRoundsUp && any_pad && (size - 1) * axis.stride >= axis.input + pads.front) --size;
    return extent(size);
}

// For the other rules the pads count as stated, and pad_mode is neither used nor checked.
bool pads_by_mode(std::uint32_t rule) { return rule == kByPadMode || rule > kLastByCeilingFlag; }

std::uint32_t infer_pooling(const LayerCall& call) {
    auto& pool = call.layer<KelN_PoolingLayer>();
    if (call.inputs() != 1 || call.outputs() == 0) return kNetInvalid;
    if (pads_by_mode(pool.size_rule) && pool.pad_mode > kPadGivenToo) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    KelN_Tensor& out = call.output();
    // A global pooling has a window as large as the input, which without pads gives an output of
    // 1x1. It is stored in the record before the axes below copy the kernel.
    if (pool.global != 0) {
        pool.kernel_h = in.shape[kH];
        pool.kernel_w = in.shape[kW];
    }
    const Axis h{in.shape[kH], pool.kernel_h, pool.stride_h};
    const Axis w{in.shape[kW], pool.kernel_w, pool.stride_w};
    Pads top{pool.pad_top, pool.pad_bottom};
    Pads left{pool.pad_left, pool.pad_right};
    if (pads_by_mode(pool.size_rule)) {
        top.apply(pool.pad_mode, h);
        left.apply(pool.pad_mode, w);
    }
    // Taken after the modes were applied, since they may have changed the pads.
    const bool any_pad = (pool.pad_top | pool.pad_bottom | pool.pad_left | pool.pad_right) != 0;
    out.shape[kN] = in.shape[kN];
    out.shape[kC] = in.shape[kC];
    out.shape[kH] = pooled(h, top, pool.size_rule, pool.ceiling != 0, any_pad);
    out.shape[kW] = pooled(w, left, pool.size_rule, pool.ceiling != 0, any_pad);
    // A second output gets the same shape, depth included.
    if (call.outputs() > 1) std::copy_n(out.shape, 5, call.output(1).shape);
    return kNetOk;
}

std::uint32_t infer_pooling_3d(const LayerCall& call) {
    auto& pool = call.layer<KelN_Pooling3DLayer>();
    if (call.inputs() != 1 || call.outputs() == 0) return kNetInvalid;
    if (pads_by_mode(pool.size_rule) && pool.pad_mode > kPadGivenToo) return kNetInvalid;
    const KelN_Tensor& in = call.input();
    KelN_Tensor& out = call.output();
    if (pool.global != 0) {
        pool.kernel_d = in.shape[kD];
        pool.kernel_h = in.shape[kH];
        pool.kernel_w = in.shape[kW];
    }
    // Height, width, depth: the order of the fields from kH on, which lets the loop at the end
    // write shape[kH + i].
    const Axis axes[] = {{in.shape[kH], pool.kernel_h, pool.stride_h},
                         {in.shape[kW], pool.kernel_w, pool.stride_w},
                         {in.shape[kD], pool.kernel_d, pool.stride_d}};
    Pads pads[] = {{pool.pad_top, pool.pad_bottom}, {pool.pad_left, pool.pad_right}, {pool.pad_front, pool.pad_back}};
    bool any_pad = false;
    // A loop of its own, because any_pad has to take in the pads of all three axes before the
    // first size is computed.
    for (int i = 0; i < 3; ++i) {
        if (pads_by_mode(pool.size_rule)) pads[i].apply(pool.pad_mode, axes[i]);
        any_pad = any_pad || pads[i].front != 0 || pads[i].back != 0;
    }
    out.shape[kN] = in.shape[kN];
    out.shape[kC] = in.shape[kC];
    for (int i = 0; i < 3; ++i)
        out.shape[kH + i] = pooled(axes[i], pads[i], pool.size_rule, pool.ceiling != 0, any_pad);
    if (call.outputs() > 1) std::copy_n(out.shape, 5, call.output(1).shape);
    return kNetOk;
}

void pooling_defaults(KelN_Layer& layer) {
    auto& pool = reinterpret_cast<KelN_PoolingLayer&>(layer);
    set_ones({&pool.kernel_h, &pool.kernel_w, &pool.stride_h, &pool.stride_w});
}

void inner_product_defaults(KelN_Layer& layer) {
    auto& product = reinterpret_cast<KelN_InnerProductLayer&>(layer);
    // row_input is not among these; the shape rule compares the input's width with it.
    set_ones({&product.row_width, &product.reserved, &product.channels, &product.height, &product.width});
}

// An input whose width equals row_input is treated row by row, and just its width changes: with
// row_input 512 and row_width 10, 2x1x7x512 gives 2x1x7x10. Otherwise each batch entry becomes one
// block of the size in the layer.
std::uint32_t infer_inner_product(const LayerCall& call) {
    if (!has(call, 1, 1)) return kNetInvalid;
    const auto& product = call.layer<KelN_InnerProductLayer>();
    const std::uint32_t* in = call.input().shape;
    std::uint32_t* out = call.output().shape;
    const bool by_rows = in[kW] == product.row_input;
    out[kN] = in[kN];
    out[kC] = by_rows ? in[kC] : product.channels;
    out[kH] = by_rows ? in[kH] : product.height;
    out[kW] = by_rows ? product.row_width : product.width;
    return kNetOk;
}

// Pooling3D has no defaults, so its kernel and strides have to come from elsewhere.
constexpr LayerRules kLayers[] = {
    {KelN_OpType::Conv, convolution_defaults<KelN_ConvLayer>, infer_convolution},
    {KelN_OpType::DeConv, convolution_defaults<KelN_DeConvLayer>, infer_deconvolution},
    {KelN_OpType::Conv3D, convolution_defaults<KelN_Conv3DLayer>, infer_convolution_3d},
    {KelN_OpType::Pooling, pooling_defaults, infer_pooling},
    {KelN_OpType::Pooling3D, nullptr, infer_pooling_3d},
    {KelN_OpType::InnerProduct, inner_product_defaults, infer_inner_product},
};

} // namespace

// Initialised at compile time, so other static objects can use it whatever their order.
constinit const LayerFamily kConvolutionLayers{kLayers};

// Gives pads in the order left, right, top, bottom. The first set is the one that fits the
// output's shape; the second holds the layer's own pads where the first was computed, and is empty
// where they were used as they stand.
PoolingPads KelN_Pooling_ComputePads(const LayerCall& call) {
    const auto& pool = call.layer<KelN_PoolingLayer>();
    if (pool.size_rule == kByPadMode || (pool.size_rule != kRoundsUp && pool.given_pads != 0))
        return {{pool.pad_left, pool.pad_right, pool.pad_top, pool.pad_bottom}, {}};
    const auto behind = [](std::uint32_t output, std::uint32_t stride, std::uint32_t input, std::int32_t front,
                           std::uint32_t kernel) {
        // The end of the last window, less the front pad and the input. With an input of 6, a
        // kernel of 3, a stride of 2, no front pad and an output of 3, that is 4 - 6 + 3 = 1. It
        // turns negative when the windows stop short of the input's end: an output of 2 gives -1.
        return static_cast<std::int32_t>((std::int64_t{output} - 1) * stride - input - front + kernel);
    };
    const std::uint32_t* in = call.input().shape;
    const std::uint32_t* out = call.output().shape;
    return {{pool.pad_left, behind(out[kW], pool.stride_w, in[kW], pool.pad_left, pool.kernel_w), pool.pad_top,
             behind(out[kH], pool.stride_h, in[kH], pool.pad_top, pool.kernel_h)},
            {pool.pad_left, pool.pad_right, pool.pad_top, pool.pad_bottom}};
}

} // namespace nyxe::engine
