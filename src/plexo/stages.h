// The stages of the merge on the GPU. Each only enqueues kernels that read and write the images of the state;
// failures are collected by state.env.
#pragma once

#include "plexo/ocl_state.h"

namespace nyxe::plexo {

// Normalised samples back into `input` (14 bits, black at 0) and the half-resolution luminance, lumRef or lumCur.
void Luminary_kernel_ocl(OclMfState& state);

// `input` to planeB[0], planeG[0] and planeR[0].
void OclDemosaicPPG(OclMfState& state);
void OclDemosaicAHD(OclMfState& state);

// The planes to yuvRef, or to lumaY and chromaUV.
void Ocl_BGR2YUV(OclMfState& state);

// lumRef or lumCur to grayRef or grayCur.
void OclCalGrayImg(OclMfState& state);

// Gray image and pyramid, and the structure tensors of the reference. The small gray image is there when it returns.
void OclFlowPrepare(OclMfState& state);

// Both pyramids to `flow`; zero where the frame is too small for a search.
void OclDenseFlow(OclMfState& state);

// From lumRef to noiseRef: how much noise alone makes two frames differ, `scale` times the sensor's noise model.
void expect_noise(OclMfState& state, float scale);

// Adds the current frame, moved by `flow`, to `accum`, less where it differs from the reference.
void warp_diff_kernel_ocl(OclMfState& state);

} // namespace nyxe::plexo
