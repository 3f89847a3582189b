/*
 * Keeps a running mean of the samples, counting the reference as its first frame.
 * Fusion_25_kernel_ocl runs once for each further frame and complete after the last one; until one
 * of them has run, samples_ holds nothing of use. lost_ is shown each weight on the way and has
 * its turn at the end, when it restores from the reference.
 */
#include "plexo/fusion.h"

#include <array>

namespace nyxe::plexo {
namespace {

gpu::CellColours cell_colours(std::uint32_t pattern) {
    constexpr std::array<float, 3> kU = {1.772f, -0.344f, 0}, kV = {0, -0.714f, 1.402f}; // in blue, green and red
    gpu::CellColours colours;
    for (int place = 0; place < 4; ++place) {
        // A blue place gets 1.772 for U and 0 for V, so V plays no part there; a green one gets
        // -0.344 and -0.714.
        colours.of_u[place] = kU[static_cast<std::size_t>(colour_at(pattern, place))];
        colours.of_v[place] = kV[static_cast<std::size_t>(colour_at(pattern, place))];
    }
    return colours;
}

} // namespace

FrameMean::FrameMean(OclEnv& env, const plexo_tuning& param, SpareMemory& spare)
    : env_(env), colours_(cell_colours(param.pattern)), lost_(env, param, spare),
      samples_(OclMem::OclMemCreate(env, param.rows, param.cols, Elem::kI16)) {}

void FrameMean::Fusion_25_kernel_ocl(const Frame& frame, const Reference& reference, const OclMem& flow,
                                     const OclMem& weight, const ExpectedNoise& noise) {
    constexpr const char* kName = "Fusion_25_kernel_ocl";
    constexpr WorkSize kLocal = {64, 8};
    const gpu::MergeShapes shapes = merge_shapes(frame, reference, flow);
    // A work item handles four flow pixels, rounded up: 1502 across give 1505 / 4 = 376.
    const WorkSize fours = {(shapes.flow.cols + 3) / 4, shapes.flow.rows};
    // Counted before the launch, so the kernel is passed 2 for the first frame added.
    ++merged_;
    env_.launch("Knl_Fusion_25", kName, fours, kLocal, frame.yuv, reference.samples, shape_of(reference.samples), flow,
                weight, noise.variance, noise.model, samples_, shape_of(samples_), shapes, colours_, merged_);
    lost_.count(weight);
}

void FrameMean::complete(const OclMem& reference, const OclMem& spare) const {
    // With the reference alone, no other kernel has written samples_ yet.
    if (merged_ == 1)
        env_.launch("Knl_Fusion_1", "Fusion_1_kernel_ocl", {samples_.cols, samples_.rows}, {64, 8}, reference,
                    shape_of(reference), samples_, shape_of(samples_));
    lost_.restore(reference, samples_, spare);
}

} // namespace nyxe::plexo
