// One run on the GPU: the frames in, the reference first, and the merged picture out.
#pragma once

#include <optional>
#include <vector>

#include <opencv2/core.hpp>

#include "plexo/demosaic.h"
#include "plexo/flow.h"
#include "plexo/fusion.h"
#include "plexo/luminance.h"
#include "plexo/plain_mean.h"
#include "plexo/weight.h"
#include "registration/registration.h"

namespace nyxe::plexo {

// Tight rows of 16-bit samples, whose memory is the GPU's to work in when `fd` is above 0.
struct HostFrame {
    void* samples;
    int fd;
};

// Its stages only enqueue kernels, and failures are collected by the environment. The GPU may use the frames' memory
// until it has done all that was enqueued.
class OclMfState {
public:
    // The first frame is the reference.
    OclMfState(OclEnv& env, const plexo_tuning& param, std::vector<HostFrame> frames);
    OclMfState(const OclMfState&) = delete;
    OclMfState& operator=(const OclMfState&) = delete;

    // Takes in the reference.
    void start();

    // Merges the frame that was taken in last, and takes in the next one if there is `more`: while the GPU merges one
    // frame, the processor finds the camera's motion in the next.
    void merge_frame(bool more);

    // The mean of the frames merged so far, H x 3W u16: B, G and R.
    OclMem finish();

    // Most memory of the GPU's own. To give it back takes a while.
    std::vector<OclMem> largest() const;

    const OclMem& gray() const { return gray_; } // H/2 x W/2 u8: of the frame that was taken in last
    const OclMem& flow() const { return flow_; } // of the frame that was merged last

private:
    OclMem in_place(std::size_t frame);
    void take_next(const OclMem& lum);
    void demosaic(const OclMem& samples) const; // to frame_
    void add_frame();

    OclEnv& env_;
    const plexo_tuning param_;
    const std::vector<HostFrame> frames_;
    std::size_t taken_ = 0;

    // The second frame's memory, where the GPU works in it. Once that is demosaiced, other images lie there.
    const OclMem second_;
    SpareMemory spare_; // from the first weight on

    OclMem input_;  // H x W i16: the frame that was taken in last
    OclMem copied_; // where it lies when the GPU doesn't reach the caller's memory
    OclMem gray_, flow_;
    OclMem lumNext_; // becomes that of frame_
    Reference reference_;
    Frame frame_; // its colours are also the reference's in the beginning, and the mean's in the end

    Luminance luminance_;
    MotionSearch search_;
    FrameWeight weight_;
    std::optional<FrameMean> mean_;
    std::optional<PlainMean> plain_; // in its place
    std::optional<AhdImages> ahd_;

    bool has_frame_ = false; // beside the reference
    cv::Mat small_gray_;     // of the frame that was taken in last, a quarter of its size
    std::optional<Registration> camera_;
    registration::CameraWays ways_;
};

} // namespace nyxe::plexo
