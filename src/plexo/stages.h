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

// `gray` to `small`, half its size. Frames that are too small for a search have none.
void OclSmallGray(OclMfState& state, OclMem& small);

// The rest of the reference's pyramid and what the search must know of it.
void OclFlowPrepare(OclMfState& state);

// The motion of the current frame, from its small gray picture and the reference's. Each of the three steps builds on
// the one before. The first one does without the camera's motion, which the processor finds meanwhile; the last one
// writes `flow`, which is zero where the frame is too small for a search.
void OclSearchMotion(OclMfState& state);
void OclSettleMotion(OclMfState& state);
void OclDenseFlow(OclMfState& state);

// Where the reference shows enough to measure the blur of the others.
void OclChoosePieces(OclMfState& state);

// How the hand moved within the current frame, to `way`, and if it did, lumRef as if it had been moved alike.
void OclFindBlur(OclMfState& state);
gpu::HandWay as_argument(const HandSteps& way);

gpu::MergeShapes merge_shapes(const OclMfState& state);

// How much two frames differ by noise, in variances of one.
constexpr float kNoiseOfTwo = 2.6f;

// From lumRef to noiseRef: how much noise alone makes two frames differ, `scale` times the sensor's noise model.
void expect_noise(OclMfState& state, float scale);

// How much of the current frame counts in each place, less where it differs from the reference when `flow` moves it.
void warp_diff_kernel_ocl(OclMfState& state);

// Adds it to `accum`, the first one to the reference.
void Fusion_25_kernel_ocl(OclMfState& state);

} // namespace nyxe::plexo
