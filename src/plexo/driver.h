// One run on the GPU: the frames in, the reference first, and the merged picture out.
#pragma once

#include <functional>
#include <optional>

#include <opencv2/core.hpp>

#include "plexo/blur.h"
#include "plexo/demosaic.h"
#include "plexo/flow.h"
#include "plexo/fusion.h"
#include "plexo/luminance.h"
#include "plexo/weight.h"
#include "registration/registration.h"

namespace nyxe::plexo {

// Tight rows of 16-bit samples, which are normalised in place when `fd` is above 0.
struct HostFrame {
    void* samples;
    int fd;
};

// Its stages only enqueue kernels, and failures are collected by the environment. It uses the caller's memory until it
// ends.
class OclMfState {
public:
    // `output` receives the merged picture at the end, tight rows of B, G and R; it is used in place when `fd` is above
    // 0.
    OclMfState(OclEnv& env, const plexo_tuning& param, void* output, int fd);
    ~OclMfState();
    OclMfState(const OclMfState&) = delete;
    OclMfState& operator=(const OclMfState&) = delete;

    // Takes in the reference. `pause` is called now and then meanwhile.
    void start(const HostFrame& reference, const std::function<void()>& pause = {});

    // Merges the frame that was taken in last, and takes in `next` unless it is null: while the GPU merges one frame,
    // the processor finds the camera's motion in the next.
    void merge_frame(const HostFrame* next);

    // Writes the mean of the frames merged so far.
    void finish();

    const OclMem& gray() const { return gray_; } // H/2 x W/2 u8: of the frame that was taken in last
    const OclMem& flow() const { return flow_; } // of the frame that was merged last

private:
    void look_at(const HostFrame& frame, const OclMem& lum);
    void demosaic(const OclMem& yuv) const;

    OclEnv& env_;
    const plexo_tuning param_;
    void* const host_output_;
    OclMem output_; // H x 3W u16

    OclMem green_; // H x W i16: of the frame that is demosaiced
    OclMem flow_;  // in the same memory, as frames are demosaiced when the last one is merged
    std::optional<AhdImages> ahd_;

    OclMem input_; // H x W i16: the frame that was taken in last
    OclMem gray_;
    OclMem lumNext_; // becomes that of frame_
    Frame reference_, frame_;

    Luminance luminance_;
    MotionSearch search_;
    HandBlur blur_;
    FrameWeight weight_;
    FrameMean mean_;

    bool has_frame_ = false; // beside the reference
    cv::Mat small_gray_;     // of the frame that was taken in last, a quarter of its size
    std::optional<BurstRegistration> camera_;
};

} // namespace nyxe::plexo
