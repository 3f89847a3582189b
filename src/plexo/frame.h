// The images that stages hand to each other. H x W is the frame.
#pragma once

#include <utility>

#include "ocl/ocl_mem.h"
#include "plexo/kernel_records.h"

namespace nyxe::plexo {

using ocl::Elem;
using ocl::OclEnv;
using ocl::OclMem;
using ocl::WorkSize;

// Where any device lets a part of a buffer begin.
constexpr std::size_t aligned(std::size_t bytes) { return (bytes + 4095) / 4096 * 4096; }

struct Frame {
    OclMem lum; // H/2 x W/2 i16: luminance, 0..2047
    OclMem yuv; // H x 3W i16: Y, U and V
};

// What frames are compared with and merged into.
struct Reference {
    OclMem samples; // H x W i16: as a frame has them, normalised
    OclMem lum;     // H/2 x W/2 i16
    OclMem cells;   // H/2 x 3(W/2) i16: Y, U and V at the first pixel of each cell
};

// Memory that is free from some moment on. Images that nothing needs before may lie there.
class SpareMemory {
public:
    explicit SpareMemory(OclMem whole = {}) : whole_(std::move(whole)) {}

    // A part of it, or memory of its own when there is no room.
    OclMem take(OclEnv& env, int rows, int cols, Elem element) {
        const std::size_t bytes = aligned(static_cast<std::size_t>(OclMem::row_pitch(cols)) * rows * bytes_of(element));
        if (!whole_ || used_ + bytes > whole_.byte_size()) return OclMem::OclMemCreate(env, rows, cols, element);
        return whole_.viewed_as(env, rows, cols, element, std::exchange(used_, used_ + bytes));
    }

private:
    OclMem whole_;
    std::size_t used_ = 0;
};

// How much noise alone makes the luminances of two frames differ.
struct ExpectedNoise {
    const OclMem& variance; // H/2 x W/2 f32
    gpu::NoiseModel model;  // which it follows
};

// `flow`: H/2 x 2(W/2) f32: where each pixel of the reference lies in another frame, (x, y) offsets.
inline gpu::MergeShapes merge_shapes(const Frame& frame, const Reference& reference, const OclMem& flow) {
    return {shape_of(frame.yuv, 3), shape_of(reference.cells, 3), shape_of(frame.lum), shape_of(flow, 2)};
}

} // namespace nyxe::plexo
