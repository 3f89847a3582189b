// One run on the GPU: the frames in, the reference first, and the merged picture out.
#pragma once

#include <functional>

#include "plexo/ocl_state.h"

namespace nyxe::plexo {

// Makes the images and the lens-shading map that state.param asks for. `output` receives the merged picture at the end,
// tight rows of B, G and R; it is used in place when `fd` is above 0.
void OclMfInit(OclMfState& state, void* output, int fd);

// Tight rows of 16-bit samples, which are normalised in place when `fd` is above 0. The GPU uses the memory until
// state.env.finish().
struct HostFrame {
    void* samples;
    int fd;
};

// Takes in the reference. `pause` is called now and then meanwhile.
void OclMfStart(OclMfState& state, const HostFrame& reference, const std::function<void()>& pause = {});

// Merges the frame that was taken in last, and takes in `next` unless it is null: while the GPU merges one frame, the
// processor finds the camera's motion in the next.
void OclMfMergeFrame(OclMfState& state, const HostFrame* next);

// Writes the mean of the frames merged so far as B, G, R.
void OclNormalize(OclMfState& state, void* output);

} // namespace nyxe::plexo
