/*
 * Merges several frames on the GPU into one picture, with a lag of one frame: a merge_frame call
 * takes in a new frame and starts its motion search, while the frame taken in by the call before
 * is settled and added. With three frames the calls are start(), merge_frame(true),
 * merge_frame(true), merge_frame(false) and finish(); the first merge_frame has nothing to add
 * yet. Small gray pictures go to the processor, which finds the camera's motion in them, while
 * flow_ and frame_ carry the rest from stage to stage on the GPU.
 */
#include "plexo/driver.h"

#include <utility>

namespace nyxe::plexo {
namespace {

// While it lives, work goes to a queue of its own: the search has many small kernels, which leave most of the GPU idle.
class BesideMerge {
public:
    explicit BesideMerge(OclEnv& env) : env_(env) { env_.choose_queue(1); }
    BesideMerge(const BesideMerge&) = delete;
    BesideMerge& operator=(const BesideMerge&) = delete;
    ~BesideMerge() { env_.choose_queue(0); }

private:
    OclEnv& env_;
};

} // namespace

// Members are built in the order the header declares them, so second_ can already use env_, param_
// and frames_. spare_ lends out the second frame's memory, first to weight_ and then to mean_;
// when it is empty or used up, images get memory of their own.
OclMfState::OclMfState(OclEnv& env, const plexo_tuning& param, std::vector<HostFrame> frames)
    : env_(env), param_(param), frames_(std::move(frames)), second_(in_place(1)), spare_(second_),
      luminance_(env, param_), search_(env, param_), weight_(env, param_, spare_) {
    const int H = param.rows, W = param.cols;
    if (param.plain)
        plain_.emplace(env, H, W);
    else
        mean_.emplace(env, param_, spare_);
    if (param.demosaic != 0) ahd_.emplace(env, weight_.idle());
    gray_ = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kU8);
    for (OclMem* lum : {&reference_.lum, &frame_.lum, &lumNext_})
        *lum = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kI16);
    // Two floats a pixel, from the halved width: a frame 4001 wide has 2 * 2000 = 4000 columns
    // here.
    flow_ = OclMem::OclMemCreate(env, H / 2, 2 * (W / 2), Elem::kF32);
    frame_.yuv = OclMem::OclMemCreate(env, H, 3 * W, Elem::kI16);
    // With one element more: kernels read four at a time.
    reference_.cells = OclMem::OclMemCreate(env, H / 2, 3 * (W / 2) + 1, Elem::kI16);
}

OclMem OclMfState::in_place(std::size_t frame) {
    if (frame >= frames_.size() || frames_[frame].fd <= 0) return {};
    return OclMem::over_host(env_, frames_[frame].samples, frames_[frame].fd, param_.rows, param_.cols, Elem::kI16);
}

// What the search and the motion test see of a frame.
void OclMfState::take_next(const OclMem& lum) {
    const HostFrame& frame = frames_[taken_];
    if (frame.fd > 0) {
        input_ = taken_ == 1 ? second_ : in_place(taken_);
    } else {
        ensure_size(env_, copied_, param_.rows, param_.cols, Elem::kI16);
        copied_.OclMemWrite(env_, frame.samples, sizeof(std::uint16_t) * param_.cols);
        input_ = copied_;
    }
    ++taken_;
    luminance_.Luminary_kernel_ocl(input_, lum);
    luminance_.OclCalGrayImg(lum, gray_);
    search_.OclSmallGray(gray_);
}

void OclMfState::demosaic(const OclMem& samples) const {
    if (!ahd_) {
        OclDemosaicPPG(env_, param_, samples, weight_.idle(), frame_.yuv);
        return;
    }
    OclDemosaicAHD(env_, param_, samples, *ahd_);
    Ocl_BGR2YUV(env_, ahd_->planes[0], frame_.yuv);
}

void OclMfState::start() {
    take_next(reference_.lum);
    // Must be read before OclFlowPrepare, which swaps the small picture away into the reference
    // pyramid.
    small_gray_ = search_.read_small_gray();
    search_.OclFlowPrepare();
    reference_.samples = input_;
    copied_ = {}; // which is the reference's now
    demosaic(reference_.samples);
    if (plain_)
        plain_->Fusion_1_kernel_ocl(frame_.yuv);
    else
        OclPickCells(env_, frame_.yuv, reference_.cells);
    if (!small_gray_.empty()) camera_.emplace(small_gray_); // while the GPU is busy
}

void OclMfState::add_frame() {
    const OclMem weight = weight_.warp_diff_kernel_ocl(frame_, reference_, flow_);
    if (plain_)
        plain_->Fusion_25_kernel_ocl(frame_.yuv, flow_, weight);
    else
        mean_->Fusion_25_kernel_ocl(frame_, reference_, flow_, weight, weight_.expected_noise());
}

void OclMfState::merge_frame(bool more) {
    // Goes to lumNext_, as frame_.lum still belongs to the frame that add_frame merges below.
    if (more) take_next(lumNext_);
    if (has_frame_) {
        std::optional<Homography> motion;
        if (!small_gray_.empty()) motion = camera_->find({small_gray_}, ways_)[0]; // while the GPU is busy
        const BesideMerge beside(env_);
        search_.OclSettleMotion(motion);
    }
    if (more) small_gray_ = search_.read_small_gray();
    if (has_frame_) {
        // The dense flow reads what OclSettleMotion wrote on the other queue, so this queue waits
        // for it first.
        env_.wait_for_other_queue();
        search_.OclDenseFlow(flow_);
    }
    if (more) {
        const BesideMerge beside(env_);
        env_.wait_for_other_queue();
        // May overwrite the patches of the frame before, since flow_ already has that frame's
        // motion for add_frame.
        search_.OclSearchMotion();
    }
    if (has_frame_) add_frame();
    if (!more) return;

    has_frame_ = true;
    // frame_ may change only now that add_frame has been enqueued: its luminance is swapped here,
    // and demosaic overwrites its colours.
    std::swap(frame_.lum, lumNext_);
    demosaic(input_);
}

OclMem OclMfState::finish() {
    // The same memory as frame_.yuv under another element type, so the result replaces the colours
    // there. Without plain_, complete first uses that memory as scratch, and demosaic then fills
    // it from the mean.
    const OclMem picture = frame_.yuv.viewed_as(env_, param_.rows, 3 * param_.cols, Elem::kU16);
    if (plain_) {
        plain_->OclNormalize(picture, param_.whiteLevel, param_.mergedBlack);
        return picture;
    }
    mean_->complete(reference_.samples, frame_.yuv);
    demosaic(mean_->samples());
    OclNormalize(env_, frame_.yuv, picture, param_.whiteLevel, param_.mergedBlack);
    return picture;
}

std::vector<OclMem> OclMfState::largest() const {
    return {frame_.yuv, flow_, plain_ ? plain_->sums() : mean_->samples(), weight_.idle()};
}

} // namespace nyxe::plexo
