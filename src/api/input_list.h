// The frames of one capture, as the caller added them.
#pragma once

#include <array>
#include <bitset>

#include "base/rpc_memory.h"
#include "nyxe/nyxe.h"

namespace nyxe {

struct InputFrame {
    bool added = false;
    OvlxImage image{}; // with the rows that the library works on
    float ev = 0;
    std::int32_t rpc_fd = 0;
    RpcBuffer copy; // holds the samples when frames are copied on entry
    _tag_RAWFrameInfo info{};
};

// Tells one capture from the next without a word from the caller: each of its frames comes once, whether it can be used
// or not. When one comes again, the capture before was given up, and the memory of its frames may be gone.
class Arrivals {
public:
    // Whether this frame is the first of another capture than those before it.
    bool begins_capture(std::uint32_t index) {
        const bool begins = came_[index];
        if (begins) came_.reset();
        came_.set(index);
        return begins;
    }
    void end_capture() { came_.reset(); }

private:
    std::bitset<KEL_NYXE_MAX_FRAMES> came_;
};

struct InputList {
    std::uint32_t camera_state = 0;
    std::uint32_t count = 0;
    std::array<InputFrame, KEL_NYXE_MAX_FRAMES> frames;

    void clear() {
        count = 0;
        for (InputFrame& frame : frames) {
            frame.added = false;
            frame.copy = {};
        }
    }
};

} // namespace nyxe
