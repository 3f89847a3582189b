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

OclMfState::OclMfState(OclEnv& env, const plexo_tuning& param, void* output, int fd)
    : env_(env), param_(param), host_output_(output), luminance_(env, param_), search_(env, param_), blur_(env, param_),
      weight_(env, param_), mean_(env, param_, weight_.cells()) {
    const int H = param.rows, W = param.cols;
    green_ = OclMem::OclMemCreate(env, H, W, Elem::kI16);
    flow_ = green_.viewed_as(env, H / 2, 2 * (W / 2), Elem::kF32);
    if (param.demosaic != 0) ahd_.emplace(env, green_);
    gray_ = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kU8);
    for (OclMem* lum : {&reference_.lum, &frame_.lum, &lumNext_})
        *lum = OclMem::OclMemCreate(env, H / 2, W / 2, Elem::kI16);
    frame_.yuv = OclMem::OclMemCreate(env, H, 3 * W, Elem::kI16);

    // Until the picture is written its memory holds the reference, if rows are as long there.
    output_ = OclMem::over_host(env, output, fd, H, 3 * W, Elem::kU16);
    reference_.yuv = output_.pitch == OclMem::row_pitch(3 * W) ? output_.viewed_as(env, H, 3 * W, Elem::kI16)
                                                               : OclMem::OclMemCreate(env, H, 3 * W, Elem::kI16);
}

OclMfState::~OclMfState() { env_.finish(); }

// What the search and the motion test see of a frame.
void OclMfState::look_at(const HostFrame& frame, const OclMem& lum) {
    if (frame.fd > 0) {
        input_ = OclMem::over_host(env_, frame.samples, frame.fd, param_.rows, param_.cols, Elem::kI16);
    } else {
        ensure_size(env_, input_, param_.rows, param_.cols, Elem::kI16);
        input_.OclMemWrite(env_, frame.samples, sizeof(std::uint16_t) * param_.cols);
    }
    luminance_.Luminary_kernel_ocl(input_, lum);
    luminance_.OclCalGrayImg(lum, gray_);
    search_.OclSmallGray(gray_);
}

void OclMfState::demosaic(const OclMem& yuv) const {
    if (!ahd_) {
        OclDemosaicPPG(env_, param_, input_, green_, yuv);
        return;
    }
    OclDemosaicAHD(env_, param_, input_, *ahd_);
    Ocl_BGR2YUV(env_, ahd_->planes[0], yuv);
}

void OclMfState::start(const HostFrame& reference, const std::function<void()>& pause) {
    const auto rest = [&] {
        if (!pause) return;
        env_.finish();
        pause();
    };
    look_at(reference, reference_.lum);
    small_gray_ = search_.read_small_gray();
    blur_.OclChoosePieces(small_gray_);
    search_.OclFlowPrepare();
    weight_.take_reference(reference_.lum);
    if (!small_gray_.empty()) camera_.emplace(small_gray_); // while the GPU is busy
    rest();
    demosaic(reference_.yuv);
    rest();
}

void OclMfState::merge_frame(const HostFrame* next) {
    if (next != nullptr) look_at(*next, lumNext_);
    if (has_frame_) {
        std::optional<Homography> motion;
        if (!small_gray_.empty()) motion = camera_->find({small_gray_})[0]; // while the GPU is busy
        const BesideMerge beside(env_);
        search_.OclSettleMotion(motion);
    }
    if (next != nullptr) small_gray_ = search_.read_small_gray();
    OclMem weight;
    if (has_frame_) {
        env_.wait_for_other_queue();
        search_.OclDenseFlow(flow_);
        weight = weight_.warp_diff_kernel_ocl(frame_, reference_, flow_, search_, blur_);
    }
    if (next != nullptr) {
        const BesideMerge beside(env_);
        env_.wait_for_other_queue();
        search_.OclSearchMotion();
    }
    if (has_frame_) mean_.Fusion_25_kernel_ocl(frame_, reference_, flow_, weight, weight_.expected_noise(), blur_);
    if (next == nullptr) return;

    has_frame_ = true;
    std::swap(frame_.lum, lumNext_);
    demosaic(frame_.yuv);
}

void OclMfState::finish() {
    mean_.OclNormalize(reference_.yuv, frame_.yuv, output_);
    env_.finish();
    input_ = {}; // the caller's
    if (output_.over_host_memory())
        output_.publish_to_host(env_);
    else
        output_.OclMemRead(env_, host_output_, 3 * sizeof(std::uint16_t) * param_.cols);
}

} // namespace nyxe::plexo
