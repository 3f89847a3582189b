// A context that runs captures through the engine.
#pragma once

#include <atomic>
#include <vector>

#include "api/input_list.h"
#include "api/session.h"
#include "api/working_memory.h"
#include "base/records.h"
#include "base/worker.h"
#include "nyxa/engine.h"

namespace nyxe {

class CaptureSession final : public Session {
public:
    CaptureSession(int camera_mode, int width, int height);
    ~CaptureSession() override;

    int init() override;
    int pre_process() override;
    int add_frame(const _tag_RAWFrameInfo* info, const _tag_RAWInputList* list) override;
    int process(const ProcessRequest& request) override;
    int correct_image(const _tag_RAWFrameInfo* info, const _tag_RAWInputList* list) override;
    int post_process() override;
    // Just sets an atomic flag and returns without waiting, so another thread can call it during a
    // capture.
    void stop() override { stop_ = true; }

private:
    int check_added_frame(const _tag_RAWFrameInfo& info, const _tag_RAWInputList& list) const;
    bool fits_context(const OvlxImage& image) const;
    int check_capture(const ProcessRequest& request) const;
    void forget_frames();
    int start_engine();
    int run(const ProcessRequest& request);
    void return_memory();
    std::vector<_tag_RAWImage> frame_records(std::int32_t frame_tag) const;

    // Filled by the constructor, with the adjusted height. init sets use_hta to 0 when the runtime
    // does not start.
    DSKMG_Param param_;
    std::atomic<bool> stop_ = false;
    // Read once at construction, so a later change of the setting does not reach this session.
    bool hard_copy_;
    bool runtime_ready_ = false; // the tensor processor's
    // Mapped by init for the whole session, while its manager is opened and closed with the
    // engine.
    WorkingMemory memory_;
    // Null outside a capture.
    Engine* engine_ = nullptr;
    InputList capture_;
    Arrivals arrivals_;
    // Being last, it is destroyed first, while the members above still exist.
    Worker tidying_; // gives memory back while the caller looks at the picture; the last member
};

} // namespace nyxe
