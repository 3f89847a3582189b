/*
 * Allocates the images that a merge works in, and lets go of them. Images that already fit are
 * kept, so the call may be repeated for each run; otherwise all are dropped and made anew.
 */
#include "plexo/ocl_state.h"

namespace nyxe::plexo {
namespace {

void make_ahd_planes(OclMfState& state, int H, int W) {
    OclEnv& env = state.env;
    for (OclMem* plane : {&state.planeB[0], &state.planeB[1], &state.planeG[1], &state.planeR[0], &state.planeR[1]})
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
    // homoBox[1] is the last of the AHD planes to be made. After a run without AHD it is missing,
    // and accum alone would not tell.
    const bool complete = state.accum && state.accum.rows == H && state.accum.cols == 3 * W &&
                          (state.param.demosaic == 0 || state.homoBox[1]);
    if (complete) return;

    // Comes first so that old and new images need not fit in memory together.
    state.release();
    state.planeG[0] = OclMem::OclMemCreate(env, H, W, Elem::kI16);
    // Fills planeG[0] exactly: H/2 rows of W f32 are as many bytes as H rows of W i16. Writing one
    // destroys the other.
    state.flow = state.planeG[0].viewed_as(env, H / 2, 2 * (W / 2), Elem::kF32);
    if (state.param.demosaic != 0) make_ahd_planes(state, H, W);

    state.yuvCur = OclMem::OclMemCreate(env, H, 3 * W, Elem::kI16);
    state.lumCur = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kI16);
    state.lumNext = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kI16);
    state.lumRef = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kI16);
    state.gray = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kU8);
    state.noiseRef = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kF32);
    state.boxSum = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kI32);
    state.diff = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kI32);
    state.accum = OclMem::OclMemCreate(env, H, 3 * W, Elem::kU16); // last: its presence means that all are there
}

// Only the images go; env, param and the findings about the burst stay.
void OclMfState::release() { static_cast<Images&>(*this) = Images(); }

} // namespace nyxe::plexo
