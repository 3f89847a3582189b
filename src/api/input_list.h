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
// or not, so the last `count` arrivals are a capture when they have that count and differ. What came before was given
// up, and the memory of those frames may be gone.
class Arrivals {
public:
    using Places = std::bitset<KEL_NYXE_MAX_FRAMES>;

    // Returns the places of frames that are now known to be of a capture that was given up.
    Places add(std::uint32_t index, std::uint32_t count) {
        const std::uint64_t given_up = count == count_ ? came_[index] : last_;
        count_ = count;
        Places places;
        for (std::size_t i = 0; i < came_.size(); ++i)
            if (came_[i] != 0 && came_[i] <= given_up) {
                places.set(i);
                came_[i] = 0;
            }
        came_[index] = ++last_;
        return places;
    }
    void end_capture() { *this = {}; }

private:
    std::uint32_t count_ = 0;
    std::uint64_t last_ = 0;
    std::array<std::uint64_t, KEL_NYXE_MAX_FRAMES> came_{}; // as which arrival; 0 for none
};

struct InputList {
    std::uint32_t camera_state = 0;
    std::uint32_t count = 0;
    std::array<InputFrame, KEL_NYXE_MAX_FRAMES> frames;

    void clear() {
        count = 0;
        drop(Arrivals::Places().set());
    }

    void drop(const Arrivals::Places& places) {
        for (std::size_t i = 0; i < frames.size(); ++i) {
            if (!places[i]) continue;
            frames[i].added = false;
            frames[i].copy = {};
        }
    }
};

} // namespace nyxe
