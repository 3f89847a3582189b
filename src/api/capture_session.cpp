/*
 * Takes a capture from its start to the clean-up around the engine. init starts the tensor
 * processor's runtime and maps the working memory once; pre_process then opens the engine in that
 * memory for a capture, add_frame checks frames and collects them in capture_, and post_process
 * closes the engine again. engine_ is the shared sign of a running capture: while it is null,
 * add_frame answers that the session is not ready. Starting runs post_process first, so a capture
 * that was given up leaves nothing behind.
 */
#include "api/capture_session.h"

#include <cmath>
#include <cstdio>
#include <new>
#include <utility>

#include "api/frame_record.h"
#include "api/input_check.h"
#include "api/plane_copy.h"
#include "api/settings.h"
#include "base/guard.h"
#include "base/spare_memory.h"
#include "quietnet/tensor_processor.h"

namespace nyxe {

namespace {

// Moves the frame into a buffer of its own with tightly packed rows. Afterwards frame.image points
// into frame.copy, so the two must stay together. The image is replaced after the copy because it
// is the source until then; when allocation fails it is untouched and the call can be repeated.
bool copy_samples(InputFrame& frame) {
    frame.copy = RpcBuffer(tight_bytes(frame.image));
    if (!frame.copy) return false;
    const OvlxImage tight = tight_image(frame.image, frame.copy.data());
    copy_plane(raw_view(frame.image), raw_view(tight));
    frame.image = tight;
    frame.rpc_fd = frame.copy.fd();
    return true;
}

} // namespace

CaptureSession::CaptureSession(int camera_mode, int width, int height) : hard_copy_(hard_copy_requested()) {
    param_.loglevel = log_level();
    param_.ai_workmode = 1;
    param_.ai_model_index = 11;
    param_.use_hta = 2;
    param_.use_plexo = 1;
    param_.camerastate = 3;
    param_.cameramode = camera_mode_or(camera_mode);
    param_.width = width;
    // For example, 4000 x 3008 is worked on with 3000 rows.
    param_.height = adjusted_height(width, height);
    param_.platform = 4;
}

CaptureSession::~CaptureSession() {
    // The engine is closed before the runtime is shut down beneath it.
    post_process();
    if (runtime_ready_) quietnet::tensor_processor().KelHtpUninit(0);
}

int CaptureSession::init() {
    const int runtime = guarded_twice(
        [] { return quietnet::call_in_time([] { return quietnet::tensor_processor().KelHtpInit(0, 0, 0, 0); }); });
    // Remembered so that the destructor shuts down just what was started. A failed start does not
    // fail init: the session goes on with use_hta at 0.
    runtime_ready_ = runtime == 0;
    if (!runtime_ready_) {
        PRAX_qv::notice("pictures are denoised without the tensor processor: its runtime did not start, code %d",
                        runtime);
        param_.use_hta = 0;
    }
    const std::int64_t bytes = get_working_buffer_size(param_.cameramode, param_.width, param_.height);
    // The mapping gets a second try before the session gives up. A size of 0 or less maps nothing
    // and still returns OK; pre_process checks for mapped memory itself.
    return bytes > 0 && !memory_.map(bytes) && !memory_.map(bytes) ? KEL_NYXE_ERR_NO_MEMORY : KEL_NYXE_OK;
}

int CaptureSession::pre_process() {
    if (!memory_.mapped()) return KEL_NYXE_ERR_NOT_READY;
    return guarded_twice([this] { return start_engine(); });
}

int CaptureSession::start_engine() {
    // Clears what an earlier capture or a failed attempt left, which lets pre_process run this
    // more than once.
    post_process();
    prepare_threads();
    tidying_.open();
    if (!memory_.open_manager()) return KEL_NYXE_ERR_NO_MEMORY;
    const int result = Duskmerge_Init(memory_.manager(), engine_, param_);
    if (result != KEL_NYXE_OK) post_process();
    return result;
}

// Can be called at any stage; without an engine it returns 1 and still forgets the frames. The
// worker is waited for first, and the engine is closed before the manager that it is given.
int CaptureSession::post_process() {
    constexpr int kNotStarted = 1;
    tidying_.wait();
    const int result = engine_ != nullptr ? Duskmerge_Uninit(memory_.manager(), engine_) : kNotStarted;
    const bool had_engine = std::exchange(engine_, nullptr) != nullptr;
    memory_.close_manager();
    forget_frames(); // of a capture that was given up halfway
    if (had_engine) {
        return_spare_memory();
        return_free_memory();
    }
    return result;
}

void CaptureSession::forget_frames() {
    capture_.clear();
    arrivals_.end_capture();
}

int CaptureSession::add_frame(const _tag_RAWFrameInfo* info, const _tag_RAWInputList* list) {
    if (info == nullptr || list == nullptr) return NYXE_REFUSE("a frame without description");
    if (engine_ == nullptr) return KEL_NYXE_ERR_NOT_READY;
    // Keeps the index below the count and the count within the table, which makes the access to
    // capture_.frames below valid.
    if (list->index >= list->count || list->count > KEL_NYXE_MAX_FRAMES)
        return NYXE_REFUSE("frame %u of %u", list->index, list->count);
    // Comes before the checks, so outdated frames go even when the new one is refused.
    capture_.drop(arrivals_.add(list->index, list->count));
    if (const int result = check_added_frame(*info, *list)) return result;

    InputFrame frame;
    frame.added = true;
    frame.image = list->frames[0];
    // Rows beyond the adjusted height are left out, also from the copy made below.
    frame.image.height = param_.height;
    frame.ev = list->ev[0];
    frame.rpc_fd = shared_fd(list->rpc_fd[0], frame.image.planes[0]);
    frame.info = *info;
    if (is_missing(info->ispGain)) frame.info.ispGain = 0; // else a large sensor gain would hide it
    // With a sensor gain of 64, an isp gain of 0.001 would give 0.064, which no longer counts as
    // missing; with 0 the total is 0 and does.
    frame.info.totalGain = info->sensorGain * frame.info.ispGain;
    fill_black_levels(frame.info, frame.image.pixelFormat);
    if (hard_copy_ && !copy_samples(frame) && !copy_samples(frame)) return KEL_NYXE_ERR_NO_MEMORY;

    // Written after the last possible failure, so a refused frame does not change the camera state
    // or count.
    capture_.camera_state = list->camera_state;
    capture_.count = list->count;
    capture_.frames[list->index] = std::move(frame);
    return KEL_NYXE_OK;
}

int CaptureSession::check_added_frame(const _tag_RAWFrameInfo& info, const _tag_RAWInputList& list) const {
    if (list.camera_state < 1 || list.camera_state > 3) return NYXE_REFUSE("camera state %u", list.camera_state);
    char name[24];
    std::snprintf(name, sizeof name, "frame %u", list.index);
    const OvlxImage& image = list.frames[0];
    if (const int result = check_raw_image(image, name)) return result;
    if (const int result = check_frame_info(info, image, name)) return result;
    if (!std::isfinite(list.ev[0])) return NYXE_REFUSE("%s: exposure value %f", name, list.ev[0]);
    if (!fits_context(image))
        return NYXE_REFUSE("%s is %d x %d in a context for %d x %d", name, image.width, image.height, param_.width,
                           param_.height);
    return KEL_NYXE_OK;
}

// Compares adjusted heights: a session for 4000 x 3008 takes frames of 3008 rows and of 3000,
// since both come to 3000.
bool CaptureSession::fits_context(const OvlxImage& image) const {
    return image.width == param_.width && adjusted_height(image.width, image.height) == param_.height;
}

std::unique_ptr<Session> make_capture_session(int camera_mode, int width, int height) {
    return std::unique_ptr<Session>(new (std::nothrow) CaptureSession(camera_mode, width, height));
}

} // namespace nyxe
