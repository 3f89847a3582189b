/*
 * Sums up the colours of the frames on the GPU and divides by their number at the end.
 * Fusion_1_kernel_ocl has to come first, as the later frames are blended with the reference that
 * it keeps.
 */
#include "plexo/plain_mean.h"

#include <utility>

namespace nyxe::plexo {

PlainMean::PlainMean(OclEnv& env, int rows, int cols)
    : env_(env), reference_(OclMem::OclMemCreate(env, rows, 3 * cols, Elem::kI16)),
      sums_(OclMem::OclMemCreate(env, rows, 3 * cols, Elem::kI32)) {}

void PlainMean::Fusion_1_kernel_ocl(OclMem& yuv) {
    std::swap(yuv, reference_);
    const gpu::Shape shape = shape_of(sums_, 3);
    env_.launch("Knl_Fusion_1_plain", "Fusion_1_kernel_ocl", {shape.cols, shape.rows}, {64, 8}, reference_, sums_,
                shape);
    merged_ = 1;
}

// Each frame adds a full share, since the reference fills up what the weight leaves out. That is
// why OclNormalize can divide by merged_ alone, without a sum of weights.
void PlainMean::Fusion_25_kernel_ocl(const OclMem& yuv, const OclMem& flow, const OclMem& weight) {
    const gpu::Shape shape = shape_of(sums_, 3);
    env_.launch("Knl_Fusion_25_plain", "Fusion_25_kernel_ocl", {shape.cols, shape.rows}, {64, 8}, yuv, reference_,
                sums_, shape, flow, shape_of(flow, 2), weight, shape_of(weight));
    ++merged_;
}

void PlainMean::OclNormalize(const OclMem& output, int white, int black) const {
    const gpu::Shape shape = shape_of(output, 3);
    env_.launch("Knl_Normalize_plain", "OclNormalize", {(shape.cols + 7) / 8, shape.rows}, {64, 16}, sums_, output,
                shape, merged_ * WHOLE * FULL_RANGE, white, black);
}

} // namespace nyxe::plexo
