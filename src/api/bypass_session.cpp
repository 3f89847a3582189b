// Passes one frame of the capture through unchanged, so that the camera can be judged without this library.
#include <new>
#include <utility>

#include "api/input_check.h"
#include "api/input_list.h"
#include "api/session.h"
#include "base/buffer.h"
#include "base/parallel.h"

namespace nyxe {

namespace {

// Index into the capture, counted from 0, so the third frame is the one that is kept.
constexpr std::uint32_t kFramePassed = 2;

// Holds one copy in frame_ from add_frame until process writes it out. filled_ tells whether that
// copy belongs to the running capture, so that an older picture cannot slip into a later one. init
// has to succeed first, since it makes the room that the copy goes to.
class BypassSession final : public Session {
public:
    BypassSession(int width, int height) : width_(width), height_(height) {}

    int init() override {
        frame_ = Buffer<std::uint16_t>(static_cast<std::size_t>(width_) * static_cast<std::size_t>(height_));
        return frame_ ? KEL_NYXE_OK : KEL_NYXE_ERR_NO_MEMORY;
    }

    int pre_process() override { return forget_frames(); }

    int add_frame(const _tag_RAWFrameInfo*, const _tag_RAWInputList* list) override {
        if (list == nullptr) return NYXE_REFUSE("no frame list");
        // Such an index is ignored with OK, before it reaches arrivals_.
        if (list->index >= KEL_NYXE_MAX_FRAMES) return KEL_NYXE_OK;
        // add answers with the frames to forget, the same set that CaptureSession drops. If ours
        // is among them, the copy is outdated, even when this call brings another frame.
        if (arrivals_.add(list->index, list->count)[kFramePassed]) filled_ = false;
        if (list->index != kFramePassed) return KEL_NYXE_OK;
        const View<std::uint16_t> input = samples(*list);
        if (input.empty()) return NYXE_REFUSE("the frame does not fit %d x %d", width_, height_);
        copy_plane(input, frame_.plane(width_, height_));
        filled_ = true;
        return KEL_NYXE_OK;
    }

    int process(const ProcessRequest& request) override {
        // Cleared before the checks, so a refused call ends the capture too, and a second call
        // without a new frame 2 is refused.
        const bool filled = std::exchange(filled_, false);
        arrivals_.end_capture();
        if (request.output == nullptr || request.rect == nullptr) return NYXE_REFUSE("no output frame or rectangle");
        const View<std::uint16_t> output = samples(*request.output);
        if (output.empty()) return NYXE_REFUSE("the output does not fit %d x %d", width_, height_);
        if (!filled) return NYXE_REFUSE("frame %u, which passes through, was never added", kFramePassed);
        copy_plane(frame_.plane(width_, height_), output);
        *request.rect = {0, 0, width_, height_};
        return KEL_NYXE_OK;
    }

    int correct_image(const _tag_RAWFrameInfo*, const _tag_RAWInputList*) override { return KEL_NYXE_OK; }
    int post_process() override { return forget_frames(); }

private:
    int forget_frames() {
        arrivals_.end_capture();
        filled_ = false;
        return KEL_NYXE_OK;
    }

    // Slot 0 of the list; empty when it has another size than this session.
    View<std::uint16_t> samples(const _tag_RAWInputList& list) const {
        const OvlxImage& image = list.frames[0];
        // Pitches count bytes and a sample takes two: a width of 4000 needs 8000 bytes, while 7998
        // make 3999 samples and give an empty view.
        if (image.width != width_ || image.height != height_ || image.pitches[0] / 2 < width_) return {};
        return {reinterpret_cast<std::uint16_t*>(image.planes[0]), width_, height_, image.pitches[0]};
    }

    int width_;
    int height_;
    Buffer<std::uint16_t> frame_;
    Arrivals arrivals_;
    bool filled_ = false; // with the frame of this capture
};

} // namespace

// Null when there is no memory for the object; the plane itself is allocated later, by init.
std::unique_ptr<Session> make_bypass_session(int width, int height) {
    return std::unique_ptr<Session>(new (std::nothrow) BypassSession(width, height));
}

} // namespace nyxe
