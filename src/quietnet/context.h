#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "base/buffer.h"
#include "kinetta/thread_pool.h"
#include "quietnet/tiles.h"

namespace nyxe {

struct QuietnetContext {
    static constexpr int kJobs = 3; // tiles that the tensor processor's runtime takes at once

    // From Init to Uninit.
    void* model = nullptr;
    kinetta_ThreadPool* pool = nullptr;

    // From Prepare to Release.
    int width = 0; // of the frame, in samples
    int height = 0;
    TileAxis rows;
    TileAxis columns;
    Buffer<std::uint16_t> tensors; // an input and an output for each job
    Buffer<std::uint16_t> result;  // the denoised frame, until all of it is there
    Buffer<std::int16_t> noise;

    std::atomic<bool> stop{false}; // ends the work before its next tile
    std::mutex lock;               // guards the two below
    std::condition_variable idle;
    bool prepared = false;
    bool running = false;
};

} // namespace nyxe
