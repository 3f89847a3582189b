// The exported functions. Each turns the caller's handle into its session; no exception leaves them.
#include <memory>

#include "api/exit.h"
#include "api/input_check.h"
#include "api/open_contexts.h"
#include "api/settings.h"
#include "api/tuning_store.h"
#include "base/guard.h"
#include "base/legal_notice.h"

using namespace nyxe;

namespace {

// Calls body(session) for the handle's session.
template <class Body> std::int32_t with_session(void* handle, Body&& body) {
    // The shared pointer that find returns keeps the context alive to the end of the call, even
    // when KEL_NYXE_Uninit forgets the handle on another thread meanwhile. Context::use then turns
    // the call away with KEL_NYXE_ERR_NOT_READY when another is at work or the context is closed.
    return guarded([&]() -> int {
        if (handle == nullptr) return NYXE_REFUSE("no context");
        const std::shared_ptr<Context> context = OpenContexts::instance().find(handle);
        if (context == nullptr) return NYXE_REFUSE("%p is no open context", handle);
        return context->use(body);
    });
}

} // namespace

std::int32_t KEL_NYXE_SetBinData(std::int32_t size, const void* data) {
    return guarded([&]() -> int {
        // Under the bypass the blob is not looked at, so even a null one gets KEL_NYXE_OK.
        if (bypass_requested()) return KEL_NYXE_OK;
        if (size <= 0 || data == nullptr) return NYXE_REFUSE("a tuning blob of %d bytes at %p", size, data);
        return TuningStore::instance().set({static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(size)});
    });
}

std::int32_t KEL_NYXE_Init(void** handle, std::int32_t camera_mode, std::int32_t camera_state, std::int32_t width,
                           std::int32_t height) {
    return guarded([&]() -> int {
        if (handle == nullptr) return NYXE_REFUSE("no place for the handle");
        *handle = nullptr;
        // Being a static, this runs once in the process, at the first call that brings a place for
        // the handle, whether or not a context comes of it.
        [[maybe_unused]] static const bool once = stop_captures_at_exit();
        const bool bypass = bypass_requested();
        if (!bypass && camera_state != 3) return NYXE_REFUSE("camera state %d", camera_state);
        // The property counts here: a caller's 0 passes when the property says 2. The session is
        // still made with the caller's own value.
        if (!bypass && camera_mode_or(camera_mode) <= 0)
            return NYXE_REFUSE("camera mode %d", camera_mode_or(camera_mode));
        if (const int result = check_frame_size(width, height)) return result;
        const auto open = [&]() -> int {
            auto session =
                bypass ? make_bypass_session(width, height) : make_capture_session(camera_mode, width, height);
            if (session == nullptr) return KEL_NYXE_ERR_NO_MEMORY;
            *handle = OpenContexts::instance().add(std::move(session)); // even when the rest fails, for KEL_NYXE_Uninit
            return KEL_NYXE_OK;
        };
        if (const int result = guarded_twice(open)) return result;
        // Runs as a call on the open context, so that an ending process can stop it. If stop_all
        // came first, add has closed the context already and this answers KEL_NYXE_ERR_NOT_READY.
        return with_session(*handle, [](Session& created) { return created.init(); });
    });
}

const ModuleVersionInfo* KEL_NYXE_GetVersion(void) {
    // The caller gets a pointer to this one static object and must not free it.
    static const ModuleVersionInfo version = {
        6, 0, 12523, 18601, "Telvane_Nyxelar_6.0.125233004.18601", "03/03/2023", kLegalNotice};
    return &version;
}

std::int32_t KEL_NYXE_PreProcess(void* handle) {
    return with_session(handle, [](Session& session) {
        const int result = session.pre_process();
        // A static of its own, apart from the one in KEL_NYXE_Init, so the call is made once more
        // after the first pre_process that returns, whatever its result.
        [[maybe_unused]] static const bool once = stop_captures_at_exit(); // drivers have set up more
        return result;
    });
}

std::int32_t KEL_NYXE_AddOneInputInfo(void* handle, const _tag_RAWFrameInfo* info, const _tag_RAWInputList* list) {
    return with_session(handle, [&](Session& session) { return session.add_frame(info, list); });
}

std::int32_t KEL_NYXE_Process(void* handle, const KEL_NYXE_Faces* faces, const _tag_RAWInputList* output,
                              const void* user_data, std::int32_t scene_mode, __tag_rect* rect,
                              KEL_NYXE_ProgressCallback callback, void* parameter, std::int64_t,
                              std::int32_t frame_tag) {
    // Comes before the handle is looked at, so a refused call leaves an empty rectangle as well.
    if (rect != nullptr) *rect = {}; // until there is a picture
    return with_session(handle, [&](Session& session) {
        return session.process({faces, output, user_data, scene_mode, rect, callback, parameter, frame_tag});
    });
}

std::int32_t KEL_NYXE_CorrectImage(void* handle, const _tag_RAWFrameInfo* info, const _tag_RAWInputList* list) {
    // Without a context the arguments still decide the code: a missing info or list is an invalid
    // parameter, and with both given the answer is "not ready".
    if (handle == nullptr)
        return info == nullptr || list == nullptr ? KEL_NYXE_ERR_INVALID_PARAM : KEL_NYXE_ERR_NOT_READY;
    return with_session(handle, [&](Session& session) { return session.correct_image(info, list); });
}

std::int32_t KEL_NYXE_PostProcess(void* handle) {
    return with_session(handle, [](Session& session) { return session.post_process(); });
}

std::int32_t KEL_NYXE_Uninit(void** handle) {
    return guarded([&]() -> int {
        if (handle == nullptr || *handle == nullptr) return bypass_requested() ? KEL_NYXE_OK : KEL_NYXE_ERR_NOT_READY;
        const std::shared_ptr<Context> context = OpenContexts::instance().find(*handle);
        if (context == nullptr) return NYXE_REFUSE("%p is no open context", *handle);
        // Blocks until the call at work has left. When it fails, within a callback for example,
        // the caller's handle stays as it is and can be closed later.
        if (!context->close()) return KEL_NYXE_ERR_NOT_READY;
        // Forgotten only after closing: until then a late call finds the context and is told that
        // it isn't ready, afterwards the handle is unknown.
        OpenContexts::instance().forget(*handle);
        *handle = nullptr;
        return KEL_NYXE_OK;
    });
}
