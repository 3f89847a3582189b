// KEL_NYXE_Process: hands the frames of a capture to the engine and its picture to the caller.
#include <algorithm>
#include <cstdio>
#include <utility>

#include "api/capture_session.h"
#include "api/frame_record.h"
#include "api/input_check.h"
#include "api/input_dump.h"
#include "api/plane_copy.h"
#include "base/convert.h"
#include "base/guard.h"
#include "base/spare_memory.h"

namespace nyxe {

namespace {

// Compares the bytes from the first sample to the last one, leaving out the padding after the last
// row. With width 4, height 2 and a pitch of 16 a frame ends at byte 16 * 1 + 2 * 4 = 24, so
// another that starts there shares nothing. Padding between rows does count as the frame's.
bool share_memory(const OvlxImage& a, const OvlxImage& b) {
    const auto end = [](const OvlxImage& image) {
        return image.planes[0] + std::int64_t{image.pitches[0]} * (image.height - 1) + 2 * image.width;
    };
    return a.planes[0] < end(b) && b.planes[0] < end(a);
}

std::int64_t default_progress_callback(std::int64_t, std::int64_t, void*) { return 0; }

// The frame that the engine writes: the caller's own when its rows are tight, else a copy that is carried back.
class OutputFrame {
public:
    explicit OutputFrame(const OvlxImage& image) : caller_(image), image_(image) {}

    // Must come before image() and rpc_fd() are asked, since both change with it. On failure
    // image_ is still the caller's. A repeated call starts from caller_ again.
    bool use_copy() {
        copy_ = RpcBuffer(tight_bytes(caller_));
        if (!copy_) return false;
        image_ = tight_image(caller_, copy_.data());
        copy_plane(raw_view(caller_), raw_view(image_)); // a run without a picture must change nothing
        return true;
    }

    OvlxImage& image() { return image_; }
    // The descriptor has to belong to the same memory as the plane of image(), hence the same
    // choice between copy and caller.
    int rpc_fd(int caller_fd) const { return copy_ ? copy_.fd() : shared_fd(caller_fd, caller_.planes[0]); }

    // Without a copy the engine has written into the caller's rows already.
    void deliver() const {
        if (copy_) copy_plane(raw_view(image_), raw_view(caller_));
    }

private:
    OvlxImage caller_;
    OvlxImage image_;
    RpcBuffer copy_;
};

// Spans whole rows, the last one's padding included, unlike share_memory: 16 * 2 = 32 bytes for a
// pitch of 16 and two rows.
RpcRegistration register_plane(const OvlxImage& image, int rpc_fd) {
    return {image.planes[0], std::int64_t{image.pitches[0]} * image.height, rpc_fd};
}

} // namespace

int CaptureSession::check_capture(const ProcessRequest& request) const {
    if (capture_.count == 0) return NYXE_REFUSE("no frame was added since the last capture");
    if (capture_.count < 2) return NYXE_REFUSE("a capture of %u frames", capture_.count);
    const InputFrame& first = capture_.frames[0];
    for (std::uint32_t i = 0; i < capture_.count; ++i) {
        const InputFrame& frame = capture_.frames[i];
        if (!frame.added) return NYXE_REFUSE("frame %u of %u was never added", i, capture_.count);
        if (frame.image.pixelFormat != first.image.pixelFormat)
            return NYXE_REFUSE("frame %u has format 0x%x, frame 0 has 0x%x", i, frame.image.pixelFormat,
                               first.image.pixelFormat);
        char name[24];
        std::snprintf(name, sizeof name, "frame %u", i);
        if (const int result = check_black_drift(frame.info, first.info, first.image.pixelFormat, name)) return result;
        // Looks at each pair once. Frames that overlap would spoil each other in run, where
        // close_gaps moves the rows of several frames at the same time within their own memory.
        for (std::uint32_t j = 0; j < i; ++j)
            if (share_memory(frame.image, capture_.frames[j].image))
                return NYXE_REFUSE("frames %u and %u share memory", j, i);
    }
    // Only frame 0 must have a total gain, as frame_records lends it to the others.
    if (is_missing(first.info.totalGain)) return NYXE_REFUSE("frame 0: total gain %f", first.info.totalGain);
    if (const int result = check_lens_shading(first.info)) return result;

    if (request.output->count < 1) return NYXE_REFUSE("no output frame");
    const OvlxImage& output = request.output->frames[0];
    if (const int result = check_raw_image(output, "the output")) return result;
    if (!fits_context(output))
        return NYXE_REFUSE("the output is %d x %d, the frames are %d x %d", output.width, output.height, param_.width,
                           param_.height);
    return KEL_NYXE_OK;
}

// As they are once the gaps between their rows are closed.
std::vector<_tag_RAWImage> CaptureSession::frame_records(std::int32_t frame_tag) const {
    std::vector<_tag_RAWImage> records;
    records.reserve(capture_.count);
    for (std::uint32_t i = 0; i < capture_.count; ++i) {
        const InputFrame& frame = capture_.frames[i];
        // The record already has the tight pitch while the rows still lie apart. It becomes true
        // when run calls close_gaps, which has to happen before the engine reads the frames.
        _tag_RAWImage record = make_raw_image_record(tight_image(frame.image, frame.image.planes[0]),
                                                     truncate<std::int32_t>(frame.ev), frame.rpc_fd, frame.info);
        record.frame_tag = frame_tag;
        // The total gain decides: only when it is missing are the other two looked at, and each is
        // taken from frame 0 only if it is missing too. A frame with a total gain keeps its sensor
        // and ISP gains as they came.
        if (is_missing(record.totalGain)) {
            const _tag_RAWFrameInfo& first = capture_.frames[0].info;
            record.totalGain = first.totalGain;
            if (is_missing(record.sensorGain)) record.sensorGain = first.sensorGain;
            if (is_missing(record.ispGain)) record.ispGain = first.ispGain;
        }
        records.push_back(record);
    }
    return records;
}

int CaptureSession::process(const ProcessRequest& request) {
    struct CaptureEnds { // whatever comes of it
        // Runs on each return below, refusals included, so the next call doesn't meet the frames
        // of this one.
        ~CaptureEnds() { session.forget_frames(); }
        CaptureSession& session;
    } const ends{*this};
    if (request.output == nullptr || request.rect == nullptr) return NYXE_REFUSE("no output frame or rectangle");
    if (engine_ == nullptr) return KEL_NYXE_ERR_NOT_READY;
    if (const int result = check_capture(request)) return result;
    guarded([&] { // the picture does not depend on it
        dump_input_info({capture_, param_.cameramode, request.scene_mode, request.faces});
        return KEL_NYXE_OK;
    });

    // The work started after the previous capture gives memory back, so it has to be over before
    // run takes memory anew. It is started again even when run fails, and it works on this session
    // through a bare pointer.
    tidying_.wait();
    const int result = run(request);
    tidying_.start([](void* session) { static_cast<CaptureSession*>(session)->return_memory(); }, this);
    return result;
}

// A context may wait for hours for its next capture. That one starts with a copy of a frame.
void CaptureSession::return_memory() {
    // One tight frame of 16-bit samples: 24,000,000 bytes for 4000 x 3000. The factors are widened
    // before they are multiplied, so the product isn't formed in int.
    return_spare_memory(std::size_t{2} * static_cast<std::size_t>(param_.width) *
                        static_cast<std::size_t>(param_.height));
    return_free_memory();
}

int CaptureSession::run(const ProcessRequest& request) {
    OvlxImage wanted = request.output->frames[0];
    wanted.height = param_.height;
    OutputFrame output(wanted);
    const auto used_up = [&](const InputFrame& frame) { return frame.added && share_memory(frame.image, wanted); };
    // The engine must not write over a frame that it still reads. This looks at the whole array,
    // not just the first count frames, and goes by the added flag.
    const bool in_place = std::any_of(capture_.frames.begin(), capture_.frames.end(), used_up);
    const bool copied = hard_copy_ || in_place || !raw_view(wanted).tight();

    std::vector<_tag_RAWImage> frames;
    std::vector<RpcRegistration> registrations;
    const auto get_memory = [&]() -> int {
        if (copied && !output.use_copy()) return KEL_NYXE_ERR_NO_MEMORY;
        frames = frame_records(request.frame_tag);
        // One more for the output. With the room reserved here, the push_backs below don't
        // allocate outside guarded_twice.
        registrations.reserve(capture_.count + 1);
        return KEL_NYXE_OK;
    };
    if (const int result = guarded_twice(get_memory)) return result;
    registrations.push_back(register_plane(output.image(), output.rpc_fd(request.output->rpc_fd[0])));
    // Registered with the callers' pitches, so the whole padded plane is covered. The vector lives
    // until run returns, hence past the engine's work and the delivery.
    for (std::uint32_t i = 0; i < capture_.count; ++i)
        registrations.push_back(register_plane(capture_.frames[i].image, capture_.frames[i].rpc_fd));

    // The InputFrame keeps its old pitch although its rows have moved. A second pass would fetch
    // rows from where others lie by now, so this may happen once for a capture.
    parallel_each(static_cast<int>(capture_.count),
                  [&](int i) { close_gaps(capture_.frames[static_cast<std::size_t>(i)].image); });

    // A copy, so that the values of this capture and the rectangle the engine reports don't stay
    // in param_.
    DSKMG_Param param = param_;
    param.user_param = read_user_param(request.user_data);
    param.camerastate = static_cast<std::int32_t>(capture_.camera_state);
    param.scene_mode = request.scene_mode;
    // Given as a pointer: a change to stop_ reaches the engine while it runs.
    param.stop = &stop_;
    // Needs the height that the caller gave beside the context's; wanted has lost the former.
    param.faceInfo = read_faces(request.faces, request.output->frames[0].height, param.height);
    fill_lens_shading(capture_.frames[0].info, param.lensShading);

    const bool called = request.callback != nullptr;
    const int result = Duskmerge_Run(memory_.manager(), engine_, frames, param, output.image(),
                                     called ? request.callback : default_progress_callback,
                                     called ? request.callback_parameter : nullptr);
    // Done even when the engine fails. The copy began with the caller's samples, so what the
    // engine left alone comes back unchanged.
    output.deliver();
    *request.rect = param.out_rect;
    return result;
}

} // namespace nyxe
