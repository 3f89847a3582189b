// One run on the GPU: the frames in, the reference first, and the merged picture out.
#pragma once

#include <functional>

#include "plexo/ocl_state.h"

namespace nyxe::plexo {

// Makes the images and the lens-shading map that state.param asks for. `output` receives the merged picture at the end,
// tight rows of B, G and R; it is used in place when `fd` is above 0.
void OclMfInit(OclMfState& state, void* output, int fd);

// Merges one frame, tight rows of 16-bit samples, which are normalised in place when `fd` is above 0. When it returns,
// the GPU no longer uses the memory. `pause` is called now and then meanwhile.
void OclMfProcessFrame(OclMfState& state, void* frame, int fd, bool isRef, const std::function<void()>& pause = {});

// Writes the mean of the frames merged so far as B, G, R.
void OclNormalize(OclMfState& state, void* output);

} // namespace nyxe::plexo
