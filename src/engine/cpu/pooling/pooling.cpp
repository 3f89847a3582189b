#include <memory>
#include <new>

#include "engine/core/grid.h"
#include "engine/core/log.h"
#include "engine/cpu/pooling/windows.h"
#include "engine/layers/convolution.h"

namespace nyxe::engine {
namespace {

bool usable(const WindowAxis& axis) {
    return axis.in > 0 && axis.kernel > 0 && axis.stride > 0 && axis.before >= 0 && axis.counted_before >= 0 &&
           axis.counted_after >= 0;
}

WindowAxis axis(const LayerCall& call, std::uint32_t field, std::uint32_t kernel, std::uint32_t stride,
                std::int32_t before, std::int32_t counted_before, std::int32_t counted_after) {
    return {
        call.input().shape[field], call.output().shape[field], kernel, stride, before, counted_before, counted_after};
}

Windows windows_2d(const LayerCall& call) {
    const auto& layer = call.layer<KelN_PoolingLayer>();
    const auto counted = KelN_Pooling_ComputePads(call).border;
    return {.slices = {1, 1, 1, 1, 0, 0, 0},
            .rows = axis(call, kH, layer.kernel_h, layer.stride_h, layer.pad_top, counted.top, counted.bottom),
            .columns = axis(call, kW, layer.kernel_w, layer.stride_w, layer.pad_left, counted.left, counted.right),
            .padding = static_cast<std::uint8_t>(layer.pad_value),
            .halves_down = layer.kernel_h == 4 && layer.kernel_w == 4 && layer.stride_h == 4 && layer.stride_w == 4};
}

Windows windows_3d(const LayerCall& call) {
    const auto& layer = call.layer<KelN_Pooling3DLayer>();
    const int counts = layer.size_rule == 1 ? 0 : 1; // pads that the mode computed are left out of averages
    return {.slices = axis(call, kD, layer.kernel_d, layer.stride_d, layer.pad_front, counts * layer.pad_front,
                           counts * layer.pad_back),
            .rows = axis(call, kH, layer.kernel_h, layer.stride_h, layer.pad_top, counts * layer.pad_top,
                         counts * layer.pad_bottom),
            .columns = axis(call, kW, layer.kernel_w, layer.stride_w, layer.pad_left, counts * layer.pad_left,
                            counts * layer.pad_right),
            .padding = static_cast<std::uint8_t>(layer.pad_value)};
}

template <class T> std::uint32_t pool(const OperatorCall& call, const Windows& windows, bool averages_them) {
    const auto in = grid<const T>(call.input());
    const auto out = grid<T>(call.output());
    if (in.extent[kBatch] != out.extent[kBatch] || in.extent[kChannel] != out.extent[kChannel] ||
        !usable(windows.slices) || !usable(windows.rows) || !usable(windows.columns))
        return KELN_FAIL(kNetInvalid, "Error: windows and tensors of the pooling do not fit each other.");
    // A row of the input and one of the output.
    const std::unique_ptr<WindowSum[]> rows(new (std::nothrow) WindowSum[in.extent[kColumn] + out.extent[kColumn]]);
    if (rows == nullptr) return KELN_FAIL(kNetTooSmall, "Fast Malloc Error!");
    if (averages_them) {
        averages(in, out, windows, rows.get());
    } else {
        maxima(in, out, windows, rows.get());
    }
    return kNetOk;
}

std::uint32_t pool_with_places(const OperatorCall& call, const Windows& windows, std::uint32_t method) {
    if (method != kMaximum || !all_are(kF32, call))
        return KELN_FAIL(kNetUnsupported, "[ERROR] Unsupported pooling method for unpooling in pooling.");
    const std::uint32_t *out = call.output(0).shape, *mask = call.output(1).shape;
    if (!std::equal(out, out + 4, mask))
        return KELN_FAIL(kNetInvalid,
                         "[ERROR] The shape between output(n:%u c:%u h:%u w:%u) and mask(n:%u c:%u h:%u w:%u) in "
                         "pooling (FL).",
                         out[0], out[1], out[2], out[3], mask[0], mask[1], mask[2], mask[3]);
    if (!usable(windows.rows) || !usable(windows.columns)) return KELN_FAIL(kNetInvalid, "[ERROR] The type of pooling");
    maxima_with_places(grid<const float>(call.input()), grid<float>(call.output(0)), grid<float>(call.output(1)),
                       windows);
    return kNetOk;
}

std::uint32_t pool_any_type(const OperatorCall& call, const Windows& windows, bool averages_them) {
    if (all_are(kF32, call)) return pool<float>(call, windows, averages_them);
    if (all_are(kU8, call)) return pool<std::uint8_t>(call, windows, averages_them);
    return KELN_FAIL(kNetUnsupported, "[Error]: Unsupported Data Type.");
}

std::uint32_t mf_KelN_Pooling_OpEnv_Run(const OperatorCall& call) {
    const std::uint32_t method = call.layer<KelN_PoolingLayer>().method;
    if (call.outputs() == 2) return pool_with_places(call, windows_2d(call), method);
    if (method != kMaximum && method != kAverage)
        return KELN_FAIL(kNetInvalid, "%s",
                         call.input().type == kU8 ? "[ERROR] The type of pooling is wrong."
                                                  : "[ERROR] The type of pooling");
    return pool_any_type(call, windows_2d(call), method == kAverage);
}

std::uint32_t mf_KelN_Pooling3D_OpEnv_Run(const OperatorCall& call) {
    return pool_any_type(call, windows_3d(call), call.layer<KelN_Pooling3DLayer>().method == kAverage);
}

constexpr KelN_OpEnvClass kOperators[] = {
    {.id = 110, .run = mf_KelN_Pooling_OpEnv_Run},
    {.id = 868, .object_size = 44, .run = mf_KelN_Pooling3D_OpEnv_Run},
};

} // namespace

constinit const OperatorFamily kPoolingCpu{kOperators};

} // namespace nyxe::engine
