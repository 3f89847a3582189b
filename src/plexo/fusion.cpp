#include "plexo/fusion.h"

namespace nyxe::plexo {

FrameMean::FrameMean(OclEnv& env, const plexo_tuning& param, const OclMem& cells, SpareMemory& spare)
    : env_(env), param_(param), lost_(env, param, cells, spare),
      accum_(OclMem::OclMemCreate(env, param.rows, 3 * param.cols, Elem::kU16)) {}

void FrameMean::Fusion_25_kernel_ocl(const Frame& frame, const Frame& reference, const OclMem& flow,
                                     const OclMem& weight, const ExpectedNoise& noise) {
    constexpr const char* kName = "Fusion_25_kernel_ocl";
    constexpr WorkSize kLocal = {64, 8};
    const gpu::MergeShapes shapes = merge_shapes(frame, flow);
    const WorkSize fours = {(shapes.flow.cols + 3) / 4, shapes.flow.rows};
    ++merged_;
    env_.launch("Knl_Fusion_25", kName, fours, kLocal, frame.yuv, reference.yuv, flow, weight, noise.variance,
                noise.model, accum_, shapes, merged_);
    lost_.count(weight);
}

void FrameMean::OclNormalize(const OclMem& reference, const OclMem& spare, const OclMem& output) const {
    const int cols = param_.cols, rows = param_.rows;
    if (merged_ == 1)
        env_.launch("Knl_Fusion_1", "Fusion_1_kernel_ocl", {cols, rows}, {64, 8}, reference, accum_,
                    shape_of(reference, 3));
    lost_.restore(reference, accum_, spare);
    env_.launch("Knl_Normalize", "OclNormalize", {(cols + 7) / 8, rows}, {64, 16}, accum_, shape_of(accum_, 3), output,
                shape_of(output, 3), param_.whiteLevel);
}

} // namespace nyxe::plexo
