#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <span>

#include "base/buffer.h"
#include "kinetta/thread_pool.h"
#include "quietnet/engine_tiles.h"
#include "quietnet/gpu_frame.h"
#include "quietnet/seats.h"
#include "quietnet/tensor_network.h"
#include "quietnet/tile_plan.h"

namespace nyxe {

struct QuietnetContext {
    static constexpr int kJobs = quietnet::TensorNetwork::kJobs;
    static constexpr int kHands = kJobs + 1; // one cuts or joins a tile while the others wait for theirs

    // From Init to Uninit. The network is on the tensor processor, on a GPU, on both, or else on the processor, where
    // each job has one of its own.
    std::span<const std::uint8_t> blob;
    quietnet::TensorNetwork on_tensors;
    quietnet::EngineTiles on_gpu;
    quietnet::EngineTiles on_cpu[kJobs];
    kinetta_ThreadPool* pool = nullptr;

    bool has_network() const { return on_tensors || on_gpu || on_cpu[kJobs - 1]; }
    bool gpu_alone() const { return !on_tensors && on_gpu; }
    bool gpu_helps() const { return on_tensors && on_gpu; }
    int hands() const { return kHands + gpu_helps(); }

    // From Prepare to Release.
    int width = 0; // of the frame, in samples
    int height = 0;
    quietnet::TilePlan plan;
    std::shared_ptr<const Buffer<std::uint16_t>> tensors; // an input and an output for each hand
    Buffer<std::int16_t> noise;
    std::unique_ptr<quietnet::GpuFrame> gpu_frame; // in place of tensors where the GPU is alone

    // What frames at work share.
    std::shared_mutex network; // alone with it: whoever replaces a network that failed
    int replaced = 0;          // how often that was
    quietnet::Seats jobs{kJobs};
    std::optional<quietnet::Seats> desks; // the hands' places in `tensors`
    std::mutex gpu;

    std::atomic<bool> stop{false}; // ends the work before its next tile
    std::mutex lock;               // guards the two below
    std::condition_variable idle;
    bool prepared = false;
    int running = 0; // frames
};

} // namespace nyxe
