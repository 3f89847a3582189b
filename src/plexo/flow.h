// The motion of frames against the reference: image pyramids and, from the coarsest level to the finest, a patch search
// that starts where the level before ended. Frames that are too small for a search have no motion.
#pragma once

#include <array>
#include <optional>

#include <opencv2/core.hpp>

#include "plexo/frame.h"
#include "plexo/plexo_tuning.h"
#include "registration/registration.h"

namespace nyxe::plexo {

class MotionSearch {
public:
    MotionSearch(OclEnv& env, const plexo_tuning& param) : env_(env), param_(param) {}

    // Takes in a frame, as a gray picture of half its size.
    void OclSmallGray(const OclMem& gray);

    // The picture that was taken in last, half the size of `gray`. The processor waits for it.
    cv::Mat read_small_gray() const;

    // Makes it the reference.
    void OclFlowPrepare();

    // Looks for its motion. Each of the three steps builds on the one before. The first one does without the camera's
    // motion, which the processor finds meanwhile.
    void OclSearchMotion();
    void OclSettleMotion(const std::optional<Homography>& camera) const;
    void OclDenseFlow(const OclMem& flow) const;

private:
    static constexpr int kFinest = plexo_tuning::finestLevel;
    static_assert(kFinest == 1, "its images are half as large as `gray` and `flow`");

    struct Level {
        OclMem reference, frame; // u8
        OclMem bordered;         // the frame with a border
        OclMem flow;

        // Of the reference, where patches descend: sums over each of them.
        OclMem gradX, gradY;
        OclMem tensorXX, tensorYY, tensorXY, tensorX, tensorY;

        OclMem areaOfs, areaMap, areaAlpha; // how it shrinks from the finer level
    };

    bool searches() const { return param_.levels >= kFinest; }
    gpu::Patches patches_of(int level) const;
    OclMem starts_of(const gpu::Patches& patches) const;
    void halve_to_level(const OclMem& finer, OclMem& image, int level);
    void OclBuildRefPyramid();
    void OclBuildCurPyramid();
    void OclprecomputeStructureTensor(int level);
    void OclPatchInverseSearch(int level) const;
    void OclPatchInverseSearch0() const;
    void OclSmoothMotion() const;
    void OclDensification(int level) const;

    OclEnv& env_;
    const plexo_tuning& param_;
    std::array<Level, kMaxLevels> levels_;
    OclMem smallNext_; // taken in last: becomes the finest level of the reference or of the frame
    std::array<OclMem, 5> tensorAux_;
    OclMem patchStart_, patchFlow_; // of one level at a time
    OclMem patchCost_, patchPull_;
};

} // namespace nyxe::plexo
