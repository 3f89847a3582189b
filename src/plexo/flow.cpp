// The motion of a frame against the reference: image pyramids and, from the coarsest level to the finest, a patch
// search that starts where the level before ended.
#include <algorithm>

#include "plexo/image_ops.h"
#include "plexo/stages.h"

namespace nyxe::plexo {
namespace {

constexpr int kFinest = plexo_tuning::finestLevel;
static_assert(kFinest == 1, "its images are half as large as `gray` and `flow`");
constexpr int kSearches = 2; // forward and backward, which share the descent's steps

// One level of the search. Patches start every `patch_stride` pixels.
struct Level {
    int index;
    int w, h, p; // of the reference's image
    int ws, hs;  // patches in a row, and rows of them
    PatchGeometry patch;

    Level(const OclMfState& state, int level) : index(level), patch(plexo_tuning::patches(level)) {
        const OclMem& image = state.pyrRef[level];
        w = image.cols;
        h = image.rows;
        p = image.pitch;
        ws = (w - patch.patch_size) / patch.patch_stride + 1;
        hs = (h - patch.patch_size) / patch.patch_stride + 1;
    }
};

// A sweep along a line of patches is one work item, so there are few of them. A processor wants each in a group of
// its own, a GPU several together.
WorkSize lines(const OclEnv& env, int wanted) { return {env.device().vendor == ocl::Vendor::kPocl ? 1 : wanted, 1}; }

void halve_to_level(OclMfState& state, const OclMem& finer, OclMem& image, int level) {
    ensure_size(state.env, image, finer.rows / 2, finer.cols / 2, Elem::kU8);
    // Sizes stay the same as long as these images live, and so do the tables.
    if (!state.areaOfs[level])
        OclAreaResizeTables(state.env, finer, image, state.areaOfs[level], state.areaMap[level],
                            state.areaAlpha[level]);
    OclResizeAREA(state.env, finer, image, {state.areaOfs[level], state.areaMap[level], state.areaAlpha[level]});
}

void OclBuildRefPyramid(OclMfState& state) {
    OclEnv& env = state.env;
    for (int level = kFinest; level <= state.param.levels; ++level) {
        const OclMem& image = state.pyrRef[level];
        if (level > kFinest) halve_to_level(state, state.pyrRef[level - 1], state.pyrRef[level], level);
        ensure_size(env, state.flowLevel[level], image.rows, 2 * image.cols, Elem::kF32);
    }
    // The finest level has the most patches; the others use the same memory.
    const Level finest(state, kFinest);
    ensure_size(env, state.patchFlow, finest.hs, 2 * finest.ws, Elem::kF32);
    ensure_size(env, state.patchStart, finest.hs, 2 * finest.ws, Elem::kF32);
    ensure_size(env, state.patchCost, finest.hs, finest.ws, Elem::kF32);
}

void OclBuildCurPyramid(OclMfState& state) {
    for (int level = kFinest; level <= state.param.levels; ++level) {
        const OclMem& image = state.pyrCur[level];
        if (level > kFinest) halve_to_level(state, state.pyrCur[level - 1], state.pyrCur[level], level);
        const int border = plexo_tuning::patches(level).border_size;
        ensure_size(state.env, state.pyrCurBorder[level], image.rows + 2 * border, image.cols + 2 * border, Elem::kU8);
        OclCopyMakerBorder(state.env, image, state.pyrCurBorder[level], border);
    }
}

// What the descent must know of the reference. Coarser levels than the first one here use the same memory for sums.
void OclprecomputeStructureTensor(OclMfState& state, const Level& level) {
    constexpr const char* kName = "OclprecomputeStructureTensor";
    OclEnv& env = state.env;
    const PatchGeometry& patch = level.patch;
    const int l = level.index;
    for (auto* gradient : {&state.gradX, &state.gradY}) ensure_size(env, (*gradient)[l], level.h, level.w, Elem::kI16);
    OclSpatialGradient(env, state.pyrRef[l], state.gradX[l], state.gradY[l]);

    std::array<OclMem, 5>& aux = state.tensorAux;
    for (OclMem& sums : aux)
        if (sums.rows < level.h || sums.cols < level.ws) ensure_size(env, sums, level.h, level.ws, Elem::kF32);
    for (auto* sums : {&state.tensorXX, &state.tensorYY, &state.tensorXY, &state.tensorX, &state.tensorY})
        ensure_size(env, (*sums)[l], level.hs, level.ws, Elem::kF32);

    env.launch("Knl_precomputeStructureTensor_hor", kName, {level.h}, lines(env, 16), state.gradX[l], state.gradY[l],
               level.w, level.h, state.gradX[l].pitch, level.ws, aux[0], aux[1], aux[2], aux[3], aux[4],
               patch.patch_size, patch.patch_stride, patch.patch_size_half, patch.border_size);
    env.launch("Knl_precomputeStructureTensor_ver", kName, {level.ws}, lines(env, 16), aux[0], aux[1], aux[2], aux[3],
               aux[4], level.w, level.h, state.gradX[l].pitch, level.ws, state.tensorXX[l], state.tensorYY[l],
               state.tensorXY[l], state.tensorX[l], state.tensorY[l], patch.patch_size, patch.patch_stride,
               patch.patch_size_half, patch.border_size);
}

// Where the patches of a level begin to search.
OclMem starts_of(const OclMfState& state, const Level& level) {
    OclMem starts = state.patchStart;
    starts.rows = level.hs;
    starts.cols = 2 * level.ws;
    return starts;
}

// The full search: good candidates spread along the rows, then each patch descends to its own minimum; to the right
// first, then to the left.
void OclPatchInverseSearch(OclMfState& state, const Level& level) {
    constexpr const char* kName = "OclPatchInverseSearch";
    constexpr int kSteps = plexo_tuning::descentIters / kSearches;
    OclEnv& env = state.env;
    const PatchGeometry& patch = level.patch;
    const int l = level.index;
    const OclMem& U = state.patchStart;
    const OclMem& I0 = state.pyrRef[l];
    const OclMem& I1 = state.pyrCurBorder[l];
    const OclMem& S = state.patchFlow;
    const int s_pitch = 2 * level.ws;

    env.launch("Knl_patch_inverse_search_fwd_1", kName, {level.hs}, lines(env, 16), U, I0, I1, U.pitch, I1.pitch,
               level.w, level.h, level.p, level.ws, level.hs, S, patch.patch_size, patch.patch_stride,
               patch.patch_size_half, patch.border_size);
    env.launch("Knl_patch_inverse_search_fwd_2", kName, {level.ws, level.hs}, lines(env, 16), U, I0, I1, state.gradX[l],
               state.gradY[l], state.tensorXX[l], state.tensorYY[l], state.tensorXY[l], state.tensorX[l],
               state.tensorY[l], U.pitch, I1.pitch, level.w, level.h, level.p, level.ws, level.hs, kSteps, S,
               patch.patch_size, patch.patch_stride, patch.patch_size_half, patch.border_size);
    env.launch("Knl_patch_inverse_search_bwd_1", kName, {level.hs}, lines(env, 16), I0, I1, level.w, level.h, level.p,
               level.ws, level.hs, S, I1.pitch, s_pitch, patch.patch_size, patch.patch_stride, patch.patch_size_half,
               patch.border_size);
    env.launch("Knl_patch_inverse_search_bwd_2", kName, {level.ws, level.hs}, lines(env, 16), I0, I1, state.gradX[l],
               state.gradY[l], state.tensorXX[l], state.tensorYY[l], state.tensorXY[l], state.tensorX[l],
               state.tensorY[l], level.w, level.h, level.p, level.ws, level.hs, kSteps, S, I1.pitch, s_pitch,
               patch.patch_size, patch.patch_stride, patch.patch_size_half, patch.border_size);
}

// The search of the finest level: candidates spread along rows and columns, and each patch settles nearby at the end.
void OclPatchInverseSearch0(OclMfState& state, const Level& level) {
    constexpr const char* kName = "OclPatchInverseSearch";
    OclEnv& env = state.env;
    const PatchGeometry& patch = level.patch;
    const OclMem& U = state.patchStart;
    const OclMem& I0 = state.pyrRef[level.index];
    const OclMem& I1 = state.pyrCurBorder[level.index];
    const int s_pitch = 2 * level.ws;

    const auto forward = [&](const char* kernel, int count, int local) {
        env.launch(kernel, kName, {count}, lines(env, local), U, I0, I1, U.pitch, I1.pitch, level.w, level.h, level.p,
                   level.ws, level.hs, state.patchFlow, state.patchCost, patch.patch_size, patch.patch_stride,
                   patch.patch_size_half, patch.border_size);
    };
    const auto backward = [&](const char* kernel, int count) {
        env.launch(kernel, kName, {count}, lines(env, 16), I0, I1, level.w, level.h, level.p, level.ws, level.hs,
                   state.patchFlow, state.patchCost, I1.pitch, s_pitch, patch.patch_size, patch.patch_stride,
                   patch.patch_size_half, patch.border_size);
    };
    forward("Knl_patch_inverse_search_fwd0_1", level.hs, 8);
    backward("Knl_patch_inverse_search_bwd_ver", level.ws);
    forward("Knl_patch_inverse_search_fwd_ver", level.ws, 16);
    backward("Knl_patch_inverse_search_bwd0_1", level.hs);
}

void OclDensification(OclMfState& state, const Level& level) {
    const PatchGeometry& patch = level.patch;
    const OclMem& U = state.flowLevel[level.index];
    const OclMem& frame = state.pyrCurBorder[level.index];
    state.env.launch("Knl_densification", "OclDensification", {std::max(level.ws - 1, 1), level.h}, {32, 8},
                     state.patchFlow, state.pyrRef[level.index], frame, level.w, level.h, level.p, level.ws, U, U.pitch,
                     patch.patch_size, patch.patch_stride, patch.patch_size_half, patch.border_size, frame.pitch);
}

void OclFollowCamera(OclMfState& state, const Level& level) {
    if (!state.motion) return;
    const Homography& motion = *state.motion;
    cl_float8 camera;
    for (std::size_t i = 0; i < 8; ++i) camera.s[i] = static_cast<float>(motion[i] / motion[8]);
    const OclMem& frame = state.pyrCurBorder[level.index];
    const PatchGeometry& patch = level.patch;
    state.env.launch("Knl_follow_camera", "OclFollowCamera", {level.ws, level.hs}, {16, 1}, state.pyrRef[level.index],
                     frame, level.w, level.h, level.p, level.ws, level.hs, state.patchFlow, frame.pitch,
                     patch.patch_size, patch.patch_stride, patch.border_size, camera);
}

void OclPatchTrust(OclMfState& state, const Level& level) {
    const OclMem& frame = state.pyrCurBorder[level.index];
    const PatchGeometry& patch = level.patch;
    state.env.launch("Knl_patch_trust", "OclPatchTrust", {level.ws, level.hs}, {16, 1}, state.pyrRef[level.index],
                     frame, level.w, level.h, level.p, level.ws, level.hs, state.patchFlow, state.patchCost,
                     frame.pitch, patch.patch_size, patch.patch_stride, patch.border_size);
}

} // namespace

void OclSmallGray(OclMfState& state, OclMem& small) {
    if (state.param.levels >= kFinest) halve_to_level(state, state.gray, small, kFinest);
}

void OclFlowPrepare(OclMfState& state) {
    if (state.param.levels < kFinest) return;
    OclBuildRefPyramid(state);
    for (int level = kFinest; level <= state.param.levels; ++level)
        if (!plexo_tuning::patches(level).searchMode) OclprecomputeStructureTensor(state, Level(state, level));
}

void OclSearchMotion(OclMfState& state) {
    if (state.param.levels < kFinest) return;
    OclBuildCurPyramid(state);
    OclSetZero(state.env, starts_of(state, Level(state, state.param.levels)));
    for (int l = state.param.levels; l > kFinest; --l) {
        const Level level(state, l);
        OclPatchInverseSearch(state, level);
        OclDensification(state, level);
        const Level finer(state, l - 1);
        OclResizeRescale_32fc2(state.env, state.flowLevel[l], starts_of(state, finer),
                               {finer.w, finer.h, finer.patch.patch_size_half, finer.patch.patch_stride}, 2);
    }
    OclPatchInverseSearch0(state, Level(state, kFinest));
}

void OclSettleMotion(OclMfState& state) {
    if (state.param.levels < kFinest) return;
    const Level level(state, kFinest);
    OclFollowCamera(state, level);
    OclPatchTrust(state, level);
    OclDensification(state, level);
}

void OclDenseFlow(OclMfState& state) {
    if (state.param.levels < kFinest)
        OclSetZero(state.env, state.flow);
    else
        OclBoxC2(state.env, state.flow, state.flowLevel[kFinest], 2);
}

} // namespace nyxe::plexo
