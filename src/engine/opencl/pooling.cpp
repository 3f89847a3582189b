/*
 * Runs the layers that shrink a tensor by taking a maximum, a mean, a sum or the place of an
 * extreme, and the one that sorts columns. Each entry point checks its layer's parameters, picks a
 * kernel and launches it. Whole planes and volumes, whether from pooling or from reductions, meet
 * in reduce_planes, while ordinary windows go to the \"pooling\" kernel. A mean is handled as a
 * sum with a factor, so the callers work out one divided by the number of elements.
 */
#include "engine/layers/statistics.h"
#include "engine/opencl/long_form.h"
#include "engine/opencl/operators.h"

namespace nyxe::engine::gpu {
namespace {

// A group of work items for each plane of the input that becomes one element.
std::uint32_t reduce_planes(const OperatorCall& call, const KelN_Tensor& in, bool maximum, float factor) {
    // Depth belongs to the work of one group, so a volume is reduced as a whole. With 8 channels
    // and a batch of 2 there are 16 groups, each as wide as the first extent of the launch.
    const std::uint64_t work = std::uint64_t{in.shape[kH]} * in.shape[kD] * in.shape[kW] / gpu_of(call.net).lanes();
    const int group = group_size(call, "global_pooling", work);
    return launch(call, "global_pooling", {group, number(in.shape[kC] * in.shape[kN])}, group, in, call.output(),
                  int{maximum}, factor);
}

// Whether each window is a whole row.
bool pools_rows(const OperatorCall& call, const KelN_PoolingLayer& pool) {
    // The one window must start at or before the row and reach its end: with a width of 20 and a
    // left pad of 1 the kernel has to be at least 21 wide. The pad is tested for its sign before
    // it is cast to unsigned.
    const std::uint32_t* in = call.input().shape;
    const std::uint32_t* out = call.output().shape;
    return pool.kernel_h == 1 && pool.stride_h == 1 && pool.pad_top == 0 && out[kH] == in[kH] && out[kW] == 1 &&
           pool.pad_left >= 0 && pool.kernel_w >= std::uint64_t{in[kW]} + static_cast<std::uint32_t>(pool.pad_left);
}

// Both extremes use the same kernels and differ in `sign` alone: 1 for the maximum, -1 for the
// minimum.
std::uint32_t arg(const OperatorCall& call, float sign) {
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    switch (call.layer<KelN_ArgMaxLayer>().axis) {
    case KelN_ArgMaxLayer::kChannels: return launch(call, "arg_axis_c", items(call, out), 0, in, out, sign);
    case KelN_ArgMaxLayer::kWidth:
        return launch(call, "arg_axis_w", {1, number(out.shape[kH]), number(planes(out))}, 0, in, out, sign);
    case KelN_ArgMaxLayer::kVolume: {
        // The work is counted in rows, not elements: a height of 16 and a depth of 2 make 32.
        const int group = group_size(call, "arg_axis_dhw", std::uint64_t{in.shape[kH]} * in.shape[kD]);
        return launch(call, "arg_axis_dhw", {group, number(in.shape[kC] * in.shape[kN])}, group, in, out, sign);
    }
    default: return KELN_FAIL(kNetInvalid, "Error: the GPU finds no extremes along this axis.");
    }
}

} // namespace

std::uint32_t run_pooling(const OperatorCall& call) {
    const auto& pool = call.layer<KelN_PoolingLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    // Global layers pass through these checks too, although their kernel size and strides are not
    // used afterwards.
    if (pool.method > kAverage || call.outputs() != 1 || pool.stride_h < 1 || pool.stride_w < 1 ||
        pool.stride_w > kMostStep || pool.kernel_h < 1 || pool.kernel_w < 1)
        return KELN_FAIL(kNetUnsupported, "Error: the GPU lacks this kind of pooling.");
    const bool average = pool.method == kAverage;
    // For planes of 7 x 7 the factor is 1/49.
    if (pool.global != 0)
        return reduce_planes(call, in, !average,
                             1.0f / (static_cast<float>(in.shape[kH]) * static_cast<float>(in.shape[kW])));

    if (!average && pools_rows(call, pool))
        return launch(call, "global_pooling_max_axis_w", {1, number(out.shape[kH]), number(planes(out))}, 0, in, out);

    // Windows that reach over the border count what lies there, unless the layer says that pads do not count.
    const PoolingPads pads = KelN_Pooling_ComputePads(call);
    // In the long form they have a value.
    const float border = average && has_long_form(call.net) && border_counts(call) ? real(call, 10) : 0;
    // The extents in the window stay 0 when no border counts. Otherwise they are the input's size
    // plus the pad behind it: a height of 14 with 1 below gives 15. With a border value the
    // layer's own pads are taken instead of the computed ones.
    const bool counts = border != 0 || pads.border.left + pads.border.right + pads.border.top + pads.border.bottom != 0;
    const int below = border != 0 ? pool.pad_bottom : pads.border.bottom;
    const int behind = border != 0 ? pool.pad_right : pads.border.right;
    const Window window = {number(pool.kernel_h),
                           number(pool.kernel_w),
                           number(pool.stride_h),
                           number(pool.stride_w),
                           pads.window.top,
                           pads.window.left,
                           int{average},
                           counts ? number(in.shape[kH]) + below : 0,
                           counts ? number(in.shape[kW]) + behind : 0,
                           border};
    return launch(call, "pooling", items(call, out), 0, in, out, window);
}

std::uint32_t run_pooling_3d(const OperatorCall& call) {
    const auto& pool = call.layer<KelN_Pooling3DLayer>();
    const std::uint32_t* in = call.input().shape;
    if (pool.global == 0 || pool.method > kAverage || call.outputs() != 1 || call.output().shape[kD] != 1)
        return KELN_FAIL(kNetUnsupported, "Error: the GPU pools volumes as a whole only.");
    // Multiplied as floats, so large volumes do not overflow 32 bits. A volume of 4 x 7 x 7 gives
    // a factor of 1/196.
    const float elements = static_cast<float>(in[kD]) * static_cast<float>(in[kH]) * static_cast<float>(in[kW]);
    return reduce_planes(call, call.input(), pool.method == kMaximum, 1 / elements);
}

std::uint32_t run_reduction(const OperatorCall& call) {
    constexpr std::uint32_t kMinimum = 6;
    const auto& layer = call.layer<KelN_ReductionLayer>();
    const KelN_Tensor& in = call.input();
    const KelN_Tensor& out = call.output();
    const bool mean = layer.operation == KelN_ReductionLayer::kMean;
    const bool sum = mean || layer.operation == KelN_ReductionLayer::kSum;
    if (!sum && layer.operation != KelN_ReductionLayer::kMaximum && layer.operation != kMinimum) return kNetInvalid;
    // The flag for the channels decides by itself and is looked at first. This is also the one
    // path that knows the minimum.
    if (layer.reduces[1] != 0) {
        const int operation = sum                                                ? REDUCE_SUM
                              : layer.operation == KelN_ReductionLayer::kMaximum ? REDUCE_MAXIMUM
                                                                                 : REDUCE_MINIMUM;
        return launch(call, "reduce_axis_c", items(call, out), 0, in, out, operation,
                      mean ? 1.0f / static_cast<float>(in.shape[kC]) : 1.0f);
    }
    if (out.shape[kH] != 1 || out.shape[kW] != 1 || layer.operation == kMinimum)
        return KELN_FAIL(kNetUnsupported, "Error: the GPU reduces channels, or whole planes.");
    // A changed copy of the record, so the net's own tensor keeps its shape. With 3 channels and a
    // depth of 4 there are 12 planes, which is why the factor below leaves the depth out.
    KelN_Tensor flat = in; // each depth has a plane of its own
    flat.shape[kC] *= in.shape[kD];
    flat.shape[kD] = 1;
    return reduce_planes(call, flat, !sum,
                         mean ? 1.0f / (static_cast<float>(in.shape[kH]) * static_cast<float>(in.shape[kW])) : 1.0f);
}

std::uint32_t run_arg_maximum(const OperatorCall& call) { return arg(call, 1); }
std::uint32_t run_arg_minimum(const OperatorCall& call) { return arg(call, -1); }

std::uint32_t run_top(const OperatorCall& call) {
    if (call.outputs() != 2 || word(call, 8) != kH || call.output().shape[kH] > call.input().shape[kH])
        return KELN_FAIL(kNetUnsupported, "Error: the GPU sorts along columns only.");
    ocl::WorkSize size = items(call, call.output());
    // A work item takes a whole column, so there is no need for one for each row of the output.
    size.y = 1;
    return launch(call, "topk", size, 0, call.input(), call.output(0), call.output(1));
}

} // namespace nyxe::engine::gpu
