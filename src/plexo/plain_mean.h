// The mean of the frames as the plain merge makes it: of their colours, not of the samples that these were made from.
#pragma once

#include "plexo/frame.h"

namespace nyxe::plexo {

class PlainMean {
public:
    PlainMean(OclEnv& env, int rows, int cols);

    // Begins with the reference, H x 3W i16: Y, U and V. It keeps this memory, and gives back other for the next frame.
    void Fusion_1_kernel_ocl(OclMem& yuv);

    // Adds a frame where the flow leads to it, as much of it as the weight says, and of the reference for the rest.
    void Fusion_25_kernel_ocl(const OclMem& yuv, const OclMem& flow, const OclMem& weight);

    // B, G and R up to `white`, all `black` higher, to `output`, H x 3W u16.
    void OclNormalize(const OclMem& output, int white, int black) const;

    const OclMem& sums() const { return sums_; }

private:
    OclEnv& env_;
    int merged_ = 0; // frames
    OclMem reference_;
    OclMem sums_; // H x 3W i32
};

} // namespace nyxe::plexo
