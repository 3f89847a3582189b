/*
 * Runs the layers that change a tensor's resolution or sample it at given places. The resizing
 * ones turn their parameters into scales or whole factors and go through `resample`, which
 * launches over the output's items; sampling by a grid has a second tensor and launches by itself.
 */
#include "engine/layers/resampling.h"

#include "engine/opencl/operators.h"

namespace nyxe::engine::gpu {
namespace {

// Input elements for each output element; between corners when those lie on each other.
float scale(std::uint32_t in, std::uint32_t out, bool corners) {
    // With corners aligned the steps between elements are counted: 5 to 9 gives 4/8 = 0.5, where
    // it would be 5/9 otherwise. An output of 1 has no steps, so it takes the plain ratio and
    // nothing is divided by 0.
    const std::uint32_t less = corners && out > 1 ? 1 : 0;
    return static_cast<float>(in - less) / static_cast<float>(out - less);
}
Scale scales(const OperatorCall& call, bool corners) {
    const std::uint32_t* in = call.input().shape;
    const std::uint32_t* out = call.output().shape;
    return {scale(in[kW], out[kW], corners), scale(in[kH], out[kH], corners)};
}

template <class... Arguments>
std::uint32_t resample(const OperatorCall& call, const char* kernel, const Arguments&... more) {
    return launch(call, kernel, items(call, call.output()), 0, call.input(), call.output(), more...);
}

} // namespace

std::uint32_t run_resize_nearest(const OperatorCall& call) {
    const std::uint32_t mode = call.layer<KelN_ResizeNearestNeighborLayer>().mode;
    // Mode 1 alone aligns the corners, but the flag is set for any mode other than 0.
    return resample(call, "resize_nearest", scales(call, mode == 1), int{mode != 0});
}

std::uint32_t run_resize_bilinear(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_ResizeBilinearLayer>();
    return resample(call, "resize_bilinear", scales(call, layer.aligns_corners != 0), int{layer.half_pixels != 0});
}

std::uint32_t run_upsample(const OperatorCall& call) {
    const auto& layer = call.layer<KelN_UpSampleLayer>();
    const int factor = static_cast<int>(layer.factor);
    return resample(call, "upsample", factor, factor, 1, layer.multiplier);
}

std::uint32_t run_upsample_3d(const OperatorCall& call) {
    // Word 8 goes last, to the place where the flat case passes 1.
    return resample(call, "upsample", number(call, 9), number(call, 10), number(call, 8), 1.0f);
}

std::uint32_t run_grid_sample(const OperatorCall& call) {
    if (call.inputs() < 2 && call.constants() == 0) return kNetInvalid;
    const KelN_Tensor grid = call.inputs() > 1 ? call.input(1) : constant_tensor(call, 0);
    // Three numbers for a point mean a place in a volume.
    const bool deep = grid.shape[kW] == 3;
    if (grid.shape[kN] < call.output().shape[kN]) return kNetInvalid;
    const Sampling how = {number(call, 8), number(call, 9), number(call, 10)};
    return launch(call, deep ? "grid_sample_5d" : "grid_sample_4d", items(call, call.output()), 0, call.input(), grid,
                  call.output(), how);
}

} // namespace nyxe::engine::gpu
