// What a handle of the caller stands for: one context, from KEL_NYXE_Init to KEL_NYXE_Uninit.
#pragma once

#include <memory>

#include "nyxe/nyxe.h"

namespace nyxe {

// The arguments of KEL_NYXE_Process.
struct ProcessRequest {
    const KEL_NYXE_Faces* faces;
    const _tag_RAWInputList* output;
    const void* user_data;
    std::int32_t scene_mode;
    __tag_rect* rect;
    KEL_NYXE_ProgressCallback callback;
    void* callback_parameter;
    std::int32_t frame_tag;
};

// One member for each exported function, with the same results.
class Session {
public:
    virtual ~Session() = default;

    // Gets what the session needs. After a failure the other members still answer with a code.
    virtual int init() = 0;
    virtual int pre_process() = 0;
    virtual int add_frame(const _tag_RAWFrameInfo* info, const _tag_RAWInputList* list) = 0;
    virtual int process(const ProcessRequest& request) = 0;
    virtual int correct_image(const _tag_RAWFrameInfo* info, const _tag_RAWInputList* list) = 0;
    virtual int post_process() = 0;

    // Asks the call at work to end soon. The one member for other threads; the session is closed afterwards.
    virtual void stop() {}
};

// Null when memory runs out.
std::unique_ptr<Session> make_bypass_session(int width, int height);
std::unique_ptr<Session> make_capture_session(int camera_mode, int width, int height);

} // namespace nyxe
