// The images of one merge in GPU memory.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "ocl/ocl_env.h"
#include "ocl/ocl_mem.h"
#include "plexo/kernel_records.h"
#include "plexo/plexo_tuning.h"
#include "registration/hand_path.h"
#include "registration/registration.h"

namespace nyxe::plexo {

using ocl::Elem;
using ocl::OclEnv;
using ocl::OclMem;
using ocl::WorkSize;

// H x W is the frame. Large planes serve several stages in turn: whoever adds a stage looks at who else uses the
// memory.
struct Images {
    OclMem input; // H x W i16: the frame being processed

    // Demosaiced planes, H x W i16: but for planeG[0] they exist for AHD only.
    std::array<OclMem, 2> planeB;
    std::array<OclMem, 2> planeG; // [0] is also the memory of flow
    std::array<OclMem, 2> planeR;

    // AHD only.
    std::array<OclMem, 2> lab;     // H x W pixels of 4 x i16, with an image
    std::array<OclMem, 2> homo;    // H x W u8
    std::array<OclMem, 2> homoBox; // H x W u8

    OclMem yuvCur; // H x 3W i16: Y, U and V of the current frame
    OclMem yuvRef; // H x 3W i16: and of the reference, in the output's memory where rows are as long there

    // Half resolution, H/2 x W/2.
    OclMem lumCur;     // i16 luminance, 0..2047
    OclMem weight;     // i16, in lumCur: how much of the frame counts, 1024 = in full; above it 5 bits for blur
    OclMem lumNext;    // i16
    OclMem lumRef;     // i16
    OclMem gray;       // u8, of the frame that was taken in last
    OclMem flow;       // H/2 x 2(W/2) f32: where each pixel of the reference lies in the current frame, (x, y) offsets
    OclMem noiseRef;   // f32: expected noise of the reference
    OclMem boxSum;     // i32
    OclMem diff;       // i32
    OclMem lumBlurred; // i16, for blurred frames: lumRef as it would be if the hand had moved as in this frame

    OclMem lscTable; // lscRows x 4 lscCols f32: four gains a grid point, by position in the filter cell
    OclMem lscMap;   // H/2 x 4 lscCols f32: the same for each row of filter cells, 1024 = 1.0

    OclMem accum;  // H x 3W u16: the mean of the frames so far, Y, U and V
    OclMem output; // H x 3W u16: B, G and R; of one run, as yuvRef is

    // Pyramids and motion search, by level.
    std::array<OclMem, kMaxLevels> pyrRef, pyrCur, pyrCurBorder, gradX, gradY, flowLevel;
    std::array<OclMem, kMaxLevels> tensorXX, tensorYY, tensorXY, tensorX, tensorY;
    std::array<OclMem, kMaxLevels> areaOfs, areaMap, areaAlpha;
    OclMem smallNext; // becomes the finest level of pyrCur
    std::array<OclMem, 5> tensorAux;
    OclMem patchStart, patchFlow; // of one level at a time
    OclMem pieceCorners;          // i32: x and y of the pieces in which blur is measured
    OclMem patchCost;             // after the search: how far each patch can be trusted, 0 to 1
};

struct OclMfState : Images {
    explicit OclMfState(OclEnv& environment) : env(environment) {}

    OclEnv& env;
    plexo_tuning param; // of this run
    bool isRef = false; // the frame that was taken in last is the reference
    cv::Mat small_gray; // that frame in gray, where the processor can read it: half the size of `gray`
    std::optional<BurstRegistration> camera; // finds the camera's motion since the reference
    std::optional<Homography> motion;        // and that is it, for the frame that was taken in last
    int merged = 0;                          // frames so far; the accumulator begins with the second one
    float noise_scale = 0;         // this burst's noise in noiseRef, in terms of the sensor's model; 0: not known yet
    std::vector<cv::Point> pieces; // of the reference: see pieceCorners
    std::optional<HandPath> hand;  // finds how the hand moved within a frame
    cv::Point2f way;               // and that is it, in pixels of half the frame's resolution; 0 for sharp frames

    void release();
};

// Makes what is missing for frames of the size in `param`. Failures go to state.env.
void OclMfAllocBuffers(OclMfState& state);

} // namespace nyxe::plexo
