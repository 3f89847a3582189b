// The mean of the frames.
#pragma once

#include "plexo/frame.h"
#include "plexo/lost_detail.h"
#include "plexo/plexo_tuning.h"

namespace nyxe::plexo {

class FrameMean {
public:
    // `spare` is free to use from the first frame on.
    FrameMean(OclEnv& env, const plexo_tuning& param, SpareMemory& spare);

    // Adds a frame where the flow leads to it, as much of it as the weight says; the first one to the reference.
    void Fusion_25_kernel_ocl(const Frame& frame, const Reference& reference, const OclMem& flow, const OclMem& weight,
                              const ExpectedNoise& noise);

    // Brings the mean to its end: it is the reference when no frame was added to it. `spare` is three times as large,
    // and free to use.
    void complete(const OclMem& reference, const OclMem& spare) const;

    const OclMem& samples() const { return samples_; } // H x W i16, as a frame has them

private:
    OclEnv& env_;
    const gpu::CellColours colours_;
    int merged_ = 1; // frames, with the reference
    LostDetail lost_;
    OclMem samples_;
};

} // namespace nyxe::plexo
