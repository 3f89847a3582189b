// Takes the picture through the exported functions, as a phone's camera software does.
#include <chrono>

#include "night_shot/shot.h"

namespace nyxe::tools {
namespace {

// Hands over one frame per call: each call fills entry 0 of a fresh list, and index and count tell
// its place in the burst. The first refusal ends the loop and becomes the result.
int add_frames(void* handle, Capture& capture, int camera_state) {
    for (std::size_t i = 0; i < capture.frames.size(); ++i) {
        _tag_RAWInputList list = {};
        list.camera_state = static_cast<std::uint32_t>(camera_state);
        list.index = static_cast<std::uint32_t>(i);
        list.count = static_cast<std::uint32_t>(capture.frames.size());
        list.frames[0] = capture.descriptor(static_cast<int>(i));
        list.ev[0] = capture.frames[i].ev;
        if (const int result = KEL_NYXE_AddOneInputInfo(handle, &capture.frames[i].info, &list)) return result;
    }
    return KEL_NYXE_OK;
}

// Keeps the order of calls: prepare, add every frame, process, finish. An error before
// KEL_NYXE_Process returns at once, and shoot_exported then still releases the handle.
int run(void* handle, Capture& capture, int camera_state, Shot& shot) {
    if (const int result = KEL_NYXE_PreProcess(handle)) return result;
    if (const int result = add_frames(handle, capture, camera_state)) return result;
    const KEL_NYXE_Faces faces = {static_cast<std::int32_t>(capture.faces.size()), capture.faces.data(),
                                  capture.face_rotation};
    _tag_RAWInputList output = {};
    output.camera_state = 3;
    output.count = 1;
    output.frames[0] = output_image(capture, shot.samples);

    RunObserver observer;
    // Starts after the frames are added, so the time holds the processing alone.
    const auto start = std::chrono::steady_clock::now();
    const int result =
        KEL_NYXE_Process(handle, &faces, &output, nullptr, capture.scene_mode, &shot.rect, nullptr, nullptr, 0, 0);
    shot.milliseconds = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    shot.record = observer.record;
    KEL_NYXE_PostProcess(handle);
    return result;
}

} // namespace

// Copies the descriptor of frame 0 and puts its own first plane and pitch in. A picture of 4000 x
// 3000 gets 12,000,000 samples and a pitch of 8000 bytes. The image borrows `samples`, which must
// live on unresized while it is in use.
OvlxImage output_image(Capture& capture, std::vector<std::uint16_t>& samples) {
    samples.resize(static_cast<std::size_t>(capture.width) * static_cast<std::size_t>(capture.height));
    OvlxImage image = capture.descriptor(0);
    image.planes[0] = reinterpret_cast<std::uint8_t*>(samples.data());
    image.pitches[0] = 2 * capture.width;
    return image;
}

Shot shoot_exported(Capture& capture, int camera_state) {
    Shot shot;
    void* handle = nullptr;
    shot.result = KEL_NYXE_Init(&handle, capture.camera_mode, 3, capture.width, capture.height);
    if (shot.result == KEL_NYXE_OK) shot.result = run(handle, capture, camera_state, shot);
    // Also runs after a failed KEL_NYXE_Init, if that left a handle.
    if (handle != nullptr) KEL_NYXE_Uninit(&handle);
    return shot;
}

} // namespace nyxe::tools
