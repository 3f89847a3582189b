#include "plexo/ocl_state.h"

#include <algorithm>

namespace nyxe::plexo {
namespace {

// planeB[0] also holds boxSum and diff, two half-resolution images of 32-bit values; the second one starts where the
// device accepts it, so the plane gets a few rows more than the frame has.
void make_planeB(OclMfState& state, int H, int W) {
    OclEnv& env = state.env;
    const std::size_t row = OclMem::row_pitch(W) * sizeof(cl_short);
    const std::size_t half = OclMem::row_pitch(W / 2) * sizeof(cl_int) * (H / 2);
    const std::size_t alignment = env.device().buffer_alignment;
    const std::size_t behind = (half + alignment - 1) / alignment * alignment;
    const std::size_t rows = std::max<std::size_t>(H, (behind + half + row - 1) / row);

    const OclMem memory = OclMem::OclMemCreate(env, static_cast<int>(rows), W, Elem::kI16);
    state.planeB[0] = memory.viewed_as(env, H, W, Elem::kI16);
    state.boxSum = memory.viewed_as(env, H / 2, W / 2, Elem::kI32);
    state.diff = memory.viewed_as(env, H / 2, W / 2, Elem::kI32, behind);
}

void make_ahd_planes(OclMfState& state, int H, int W) {
    OclEnv& env = state.env;
    for (OclMem* plane : {&state.planeB[1], &state.planeG[1], &state.planeR[1]})
        *plane = OclMem::OclMemCreate(env, H, W, Elem::kI16);
    for (int direction = 0; direction < 2; ++direction) {
        state.lab[direction] = OclMem::create_with_image(env, H, W);
        state.homo[direction] = OclMem::OclMemCreate(env, H, W, Elem::kU8);
        state.homoBox[direction] = OclMem::OclMemCreate(env, H, W, Elem::kU8);
    }
}

} // namespace

void OclMfAllocBuffers(OclMfState& state) {
    OclEnv& env = state.env;
    const int H = state.param.rows;
    const int W = state.param.cols;
    const bool complete = state.accum && state.accum.rows == H && state.accum.cols == 3 * W &&
                          (state.param.demosaic == 0 || state.homoBox[1]);
    if (complete) return;

    state.release();
    make_planeB(state, H, W);
    state.planeG[0] = OclMem::OclMemCreate(env, H, W, Elem::kI16);
    state.planeR[0] = OclMem::OclMemCreate(env, H, W, Elem::kI16);
    state.lumaY = state.planeG[0];
    state.flow = state.planeR[0].viewed_as(env, H / 2, 2 * (W / 2), Elem::kF32);
    state.lscMap = state.planeR[0].viewed_as(env, H / 2, 4 * (W / 2), Elem::kI16);
    if (state.param.demosaic != 0) make_ahd_planes(state, H, W);

    state.chromaUV = OclMem::OclMemCreate(env, H, 2 * W, Elem::kI16);
    state.lumCur = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kI16);
    state.lumNext = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kI16);
    state.lumRef = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kI16);
    state.gray = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kU8);
    state.noiseRef = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kF32);
    state.accum = OclMem::OclMemCreate(env, H, 3 * W, Elem::kU16); // last: its presence means that all are there
}

void OclMfState::release() { static_cast<Images&>(*this) = Images(); }

} // namespace nyxe::plexo
