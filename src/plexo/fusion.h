// The mean of the frames.
#pragma once

#include "plexo/frame.h"
#include "plexo/lost_detail.h"
#include "plexo/plexo_tuning.h"

namespace nyxe::plexo {

class FrameMean {
public:
    // `cells` is as large as a frame's samples, and free to use once all frames are merged; `spare` from the first
    // frame on.
    FrameMean(OclEnv& env, const plexo_tuning& param, const OclMem& cells, SpareMemory& spare);

    // Adds a frame where the flow leads to it, as much of it as the weight says; the first one to the reference.
    void Fusion_25_kernel_ocl(const Frame& frame, const Frame& reference, const OclMem& flow, const OclMem& weight,
                              const ExpectedNoise& noise);

    // Writes B, G and R, in the frames' own bit depth: of the reference when no frame was added to it.
    // `spare` is as large as the reference, and free to use.
    void OclNormalize(const OclMem& reference, const OclMem& spare, const OclMem& output) const;

    const OclMem& accum() const { return accum_; }

private:
    OclEnv& env_;
    const plexo_tuning& param_;
    int merged_ = 1; // frames, with the reference
    LostDetail lost_;
    OclMem accum_; // H x 3W u16: Y, U and V
};

} // namespace nyxe::plexo
