// The frames of one capture, as the caller added them.
#pragma once

#include <array>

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
