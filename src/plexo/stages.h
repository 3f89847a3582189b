// The stages of the merge on the GPU. Each only enqueues kernels that read and write the images of the state;
// failures are collected by state.env.
#pragma once

#include "plexo/ocl_state.h"

namespace nyxe::plexo {

// `lscTable` to `lscMap`, for all frames of a run.
void lens_shade_kernel_ocl(OclMfState& state);

// Normalised samples back into `input` (14 bits, black at 0) and the half-resolution luminance to `lum`.
void Luminary_kernel_ocl(OclMfState& state, const OclMem& lum);

// `input` to yuvRef or yuvCur.
void OclDemosaicPPG(OclMfState& state);

// The same in two steps, by way of planeB[0], planeG[0] and planeR[0].
void OclDemosaicAHD(OclMfState& state);
void Ocl_BGR2YUV(OclMfState& state);

// `lum` to `gray`.
void OclCalGrayImg(OclMfState& state, const OclMem& lum);

// `gray` to `small`, half its size, and to small_gray, which is there when it returns. Frames that are too small for a
// search have none.
void OclSmallGray(OclMfState& state, OclMem& small);

// The rest of the reference's pyramid and what the search must know of it.
void OclFlowPrepare(OclMfState& state);

// The rest of the current frame's pyramid, and from both pyramids and the camera's motion to `flow`; zero where the
// frame is too small for a search.
void OclDenseFlow(OclMfState& state);

// From lumRef to noiseRef: how much noise alone makes two frames differ, `scale` times the sensor's noise model.
void expect_noise(OclMfState& state, float scale);

// Adds the current frame, moved by `flow`, to `accum`, less where it differs from the reference.
void warp_diff_kernel_ocl(OclMfState& state);

} // namespace nyxe::plexo
