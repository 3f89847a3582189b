/*
 * Finds where each patch of the reference lies in another frame, and turns the answers into an
 * offset for every pixel. OclSmallGray makes the small picture that either OclFlowPrepare turns
 * into the reference or OclSearchMotion into the frame to search. OclSettleMotion and OclDenseFlow
 * must follow the search in this order. The steps hand on their results through patchFlow_ and the
 * flow of the finest level, and the next search overwrites patchFlow_. When param_.levels is below
 * kFinest there are no pyramids, and OclDenseFlow gives zeros.
 */
#include "plexo/flow.h"

#include <algorithm>
#include <utility>

#include "plexo/image_ops.h"

namespace nyxe::plexo {
namespace {

// A sweep along a line of patches is one work item, so there are few of them. A processor wants each in a group of
// its own, a GPU several together.
WorkSize lines(const OclEnv& env, int wanted) { return {env.device().vendor == ocl::Vendor::kPocl ? 1 : wanted, 1}; }

constexpr WorkSize kFinePatches = {16, 4}; // of which there are many: enough for a GPU's widest vectors

} // namespace

// The counts follow from the reference alone, which must have its size by now; `frame` describes
// whatever `bordered` holds at the moment. Patches must fit wholly: 100 columns with a patch size
// of 8 and a stride of 4 give (100 - 8) / 4 + 1 = 24.
gpu::Patches MotionSearch::patches_of(int level) const {
    const PatchGeometry patch = plexo_tuning::patches(level);
    const gpu::Shape reference = shape_of(levels_[level].reference);
    return {.reference = reference,
            .frame = shape_of(levels_[level].bordered),
            .border = patch.border_size,
            .cols = (reference.cols - patch.patch_size) / patch.patch_stride + 1,
            .rows = (reference.rows - patch.patch_size) / patch.patch_stride + 1,
            .size = patch.patch_size,
            .stride = patch.patch_stride};
}

void MotionSearch::halve_to_level(const OclMem& finer, OclMem& image, int level) {
    ensure_size(env_, image, finer.rows / 2, finer.cols / 2, Elem::kU8);
    Level& to = levels_[level];
    // Made at the first use and then kept: the reference and the frames have the same size at a
    // level, so one set of tables serves both. Odd sizes round down, 375 rows becoming 187.
    if (!to.areaOfs) OclAreaResizeTables(env_, finer, image, to.areaOfs, to.areaMap, to.areaAlpha);
    OclResizeAREA(env_, finer, image, {to.areaOfs, to.areaMap, to.areaAlpha});
}

void MotionSearch::OclBuildRefPyramid() {
    // The finest image is already in place, swapped in by OclFlowPrepare. Each coarser one is
    // halved from the one before, so the loop must run upwards.
    for (int level = kFinest; level <= param_.levels; ++level) {
        OclMem& image = levels_[level].reference;
        if (level > kFinest) halve_to_level(levels_[level - 1].reference, image, level);
        ensure_size(env_, levels_[level].flow, image.rows, 2 * image.cols, Elem::kF32);
    }
    // The finest level has the most patches; the others use the same memory.
    const gpu::Patches finest = patches_of(kFinest);
    ensure_size(env_, patchFlow_, finest.rows, 2 * finest.cols, Elem::kF32);
    ensure_size(env_, patchStart_, finest.rows, 2 * finest.cols, Elem::kF32);
    ensure_size(env_, patchCost_, finest.rows, finest.cols, Elem::kF32);
    constexpr int kPull = sizeof(gpu::Pull) / sizeof(float);
    ensure_size(env_, patchPull_, finest.rows, kPull * finest.cols, Elem::kF32);
}

void MotionSearch::OclBuildCurPyramid() {
    for (int level = kFinest; level <= param_.levels; ++level) {
        OclMem& image = levels_[level].frame;
        if (level > kFinest) halve_to_level(levels_[level - 1].frame, image, level);
        const int border = plexo_tuning::patches(level).border_size;
        ensure_size(env_, levels_[level].bordered, image.rows + 2 * border, image.cols + 2 * border, Elem::kU8);
        OclCopyMakerBorder(env_, image, levels_[level].bordered, border);
    }
}

// What the descent must know of the reference. Coarser levels than the first one here use the same memory for sums.
void MotionSearch::OclprecomputeStructureTensor(int level) {
    constexpr const char* kName = "OclprecomputeStructureTensor";
    Level& l = levels_[level];
    const gpu::Patches patches = patches_of(level);
    const int h = patches.reference.rows;
    for (OclMem* gradient : {&l.gradX, &l.gradY}) ensure_size(env_, *gradient, h, patches.reference.cols, Elem::kI16);
    OclSpatialGradient(env_, l.reference, l.gradX, l.gradY);

    std::array<OclMem, 5>& aux = tensorAux_;
    // Only grows: the levels come finest first, and a smaller one leaves the larger memory as it
    // is instead of having it made anew.
    for (OclMem& sums : aux)
        if (sums.rows < h || sums.cols < patches.cols) ensure_size(env_, sums, h, patches.cols, Elem::kF32);
    for (OclMem* sums : {&l.tensorXX, &l.tensorYY, &l.tensorXY, &l.tensorX, &l.tensorY})
        ensure_size(env_, *sums, patches.rows, patches.cols, Elem::kF32);

    // The first kernel leaves one sum for each pixel row and patch column in `aux`; the second
    // brings these down to one for each patch, so it must come after.
    env_.launch("Knl_precomputeStructureTensor_hor", kName, {h}, lines(env_, 16), l.gradX, l.gradY, patches, aux[0],
                aux[1], aux[2], aux[3], aux[4]);
    env_.launch("Knl_precomputeStructureTensor_ver", kName, {patches.cols}, lines(env_, 16), aux[0], aux[1], aux[2],
                aux[3], aux[4], patches, l.tensorXX, l.tensorYY, l.tensorXY, l.tensorX, l.tensorY);
}

// Where the patches of a level begin to search.
OclMem MotionSearch::starts_of(const gpu::Patches& patches) const {
    // A copy of the handle with other rows and columns, not of the pixels: what is written through
    // it is what the search reads from patchStart_.
    OclMem starts = patchStart_;
    starts.rows = patches.rows;
    starts.cols = 2 * patches.cols;
    return starts;
}

// The full search: good candidates spread along the rows, then each patch descends to its own minimum; to the right
// first, then to the left.
void MotionSearch::OclPatchInverseSearch(int level) const {
    constexpr const char* kName = "OclPatchInverseSearch";
    constexpr int kSteps = plexo_tuning::descentIters / 2; // in each direction
    const Level& l = levels_[level];
    const gpu::Patches patches = patches_of(level);
    // Needs the gradients and tensors of the level, which OclFlowPrepare makes only where
    // searchMode is off.
    const auto descend = [&](const char* kernel) {
        env_.launch(kernel, kName, {patches.cols, patches.rows}, lines(env_, 16), l.reference, l.bordered, patches,
                    l.gradX, l.gradY, l.tensorXX, l.tensorYY, l.tensorXY, l.tensorX, l.tensorY, kSteps, patchFlow_);
    };
    // Takes the starts from patchStart_ and puts moves into patchFlow_. The three kernels after it
    // go on from patchFlow_ alone, so their order matters.
    env_.launch("Knl_patch_inverse_search_fwd_1", kName, {patches.rows}, lines(env_, 16), l.reference, l.bordered,
                patches, patchStart_, shape_of(patchStart_, 2), patchFlow_);
    descend("Knl_patch_inverse_search_fwd_2");
    env_.launch("Knl_patch_inverse_search_bwd_1", kName, {patches.rows}, lines(env_, 16), l.reference, l.bordered,
                patches, patchFlow_);
    descend("Knl_patch_inverse_search_bwd_2");
}

// The search of the finest level: candidates spread along rows and columns.
void MotionSearch::OclPatchInverseSearch0() const {
    constexpr const char* kName = "OclPatchInverseSearch";
    const Level& l = levels_[kFinest];
    const gpu::Patches patches = patches_of(kFinest);
    const auto spread = [&](const char* kernel, int count) {
        env_.launch(kernel, kName, {count}, lines(env_, 16), l.reference, l.bordered, patches, patchFlow_, patchCost_);
    };
    // Takes its starts from patchStart_ like the coarser search, but here patchCost_ goes along
    // with the moves from sweep to sweep, and no gradients or tensors are needed. The sweeps with
    // `ver` in their names are launched once for each patch column, the others once for each patch
    // row.
    env_.launch("Knl_patch_inverse_search_fwd0_1", kName, {patches.rows}, lines(env_, 8), l.reference, l.bordered,
                patches, patchStart_, shape_of(patchStart_, 2), patchFlow_, patchCost_);
    spread("Knl_patch_inverse_search_bwd_ver", patches.cols);
    spread("Knl_patch_inverse_search_fwd_ver", patches.cols);
    spread("Knl_patch_inverse_search_bwd0_1", patches.rows);
}

// The patches of the finest level settle where they fit and agree with each other. Larger pixels tell them the way.
void MotionSearch::OclSmoothMotion() const {
    constexpr const char* kName = "OclSmoothMotion";
    constexpr int kLargest = 2, kRounds = 6; // where it takes least time
    const gpu::Patches patches = patches_of(kFinest);
    const WorkSize each = {patches.cols, patches.rows};
    const auto agree = [&](const OclMem& before, const OclMem& moves, int away) {
        env_.launch("Knl_agree", kName, each, kFinePatches, patchPull_, before, moves, patches, away);
    };
    // With two or more levels this makes six rounds on the images of level 2 and then one on those
    // of level 1; with one level, just the last. The patches are those of the finest level
    // throughout, so the kernel is also told how many of their pixels one pixel of the images
    // spans: 2 at level 2, 1 at level 1.
    for (int level = std::min(kLargest, param_.levels); level >= kFinest; --level)
        for (int round = 0; round < (level == kFinest ? 1 : kRounds); ++round) {
            env_.launch("Knl_look_around", kName, each, kFinePatches, levels_[level].reference, levels_[level].bordered,
                        patches_of(level), patches, 1 << (level - kFinest), patchFlow_, patchPull_);
            // The moves go from patchFlow_ to patchStart_ and back, so each round ends with them
            // in patchFlow_, where the next round and OclSettleMotion look for them. This
            // overwrites the starts, which the search no longer needs.
            agree(patchFlow_, patchStart_, 4);
            agree(patchStart_, patchFlow_, 1);
        }
}

void MotionSearch::OclDensification(int level) const {
    const Level& l = levels_[level];
    const gpu::Patches patches = patches_of(level);
    // One work item fewer across than there are patch columns, 23 for 24, but at least 1, as a
    // single column would otherwise give an empty range.
    env_.launch("Knl_densification", "OclDensification", {std::max(patches.cols - 1, 1), patches.reference.rows},
                {32, 8}, l.reference, l.bordered, patches, patchFlow_, l.flow, shape_of(l.flow, 2));
}

void MotionSearch::OclSmallGray(const OclMem& gray) {
    // Kept apart from the pyramid, because the search of the frame before may still be reading
    // levels_[kFinest].frame on the other queue.
    if (searches()) halve_to_level(gray, smallNext_, kFinest);
}

cv::Mat MotionSearch::read_small_gray() const {
    if (!searches()) return {};
    // Filled with zeros, so that the pixels are defined even if the read fails.
    cv::Mat small(smallNext_.rows, smallNext_.cols, CV_8UC1, cv::Scalar(0));
    smallNext_.OclMemRead(env_, small.data, small.step);
    return small;
}

void MotionSearch::OclFlowPrepare() {
    if (!searches()) return;
    std::swap(levels_[kFinest].reference, smallNext_);
    OclBuildRefPyramid();
    for (int level = kFinest; level <= param_.levels; ++level)
        if (!plexo_tuning::patches(level).searchMode) OclprecomputeStructureTensor(level);
}

void MotionSearch::OclSearchMotion() {
    if (!searches()) return;
    // The two images change places from frame to frame, so no pixels are copied, and the next
    // OclSmallGray writes to the older one.
    std::swap(levels_[kFinest].frame, smallNext_);
    OclBuildCurPyramid();
    OclSetZero(env_, starts_of(patches_of(param_.levels)));
    // With three levels, level 3 starts from zero, its dense flow gives the starts of level 2, and
    // that of level 2 gives those of level 1. With one level the loop does not run, and the finest
    // patches start from zero themselves.
    for (int level = param_.levels; level > kFinest; --level) {
        OclPatchInverseSearch(level);
        OclDensification(level);
        const gpu::Patches finer = patches_of(level - 1);
        // Samples the flow at the patch centres of the finer level: pixels 4, 8, 12 and so on for
        // a size of 8 and a stride of 4. Offsets double because the finer pixels are half as
        // large, so 3 becomes 6.
        OclResizeRescale_32fc2(env_, levels_[level].flow, starts_of(finer),
                               {finer.reference.cols, finer.reference.rows, {finer.size / 2, finer.stride}}, 2);
    }
    OclPatchInverseSearch0();
    OclSmoothMotion();
}

void MotionSearch::OclSettleMotion(const std::optional<Homography>& camera) const {
    if (!searches()) return;
    const Level& l = levels_[kFinest];
    const gpu::Patches patches = patches_of(kFinest);
    const WorkSize each = {patches.cols, patches.rows};
    if (camera) {
        cl_float8 motion;
        // Divided by the ninth element, which then is 1 and need not be passed: 2, 0, 10, 0, 2, 6,
        // 0, 0, 2 becomes 1, 0, 5, 0, 1, 3, 0, 0.
        for (std::size_t i = 0; i < 8; ++i) motion.s[i] = static_cast<float>((*camera)[i] / (*camera)[8]);
        constexpr const char* kName = "OclFollowCamera";
        env_.launch("Knl_judge_moves", kName, each, kFinePatches, l.reference, l.bordered, patches, patchFlow_, motion,
                    patchCost_);
        // Uses the costs that Knl_judge_moves has just found, so it must come second. Without a
        // camera motion the patches keep the moves that OclSmoothMotion left.
        env_.launch("Knl_follow_camera", kName, each, kFinePatches, patchCost_, patches, motion, patchFlow_);
    }
    OclDensification(kFinest);
}

void MotionSearch::OclDenseFlow(const OclMem& flow) const {
    // The finest level is half as large as `flow`, so the offsets are doubled along with the size.
    if (searches())
        OclBoxC2(env_, flow, levels_[kFinest].flow, 2);
    else
        OclSetZero(env_, flow);
}

} // namespace nyxe::plexo
