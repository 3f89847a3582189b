// The learned denoiser as the pipeline uses it: loaded once, run on frames beside other stages.
#pragma once

#include <atomic>
#include <chrono>

#include "base/records.h"
#include "base/view.h"
#include "base/worker.h"
#include "quietnet/quietnet.h"

namespace nyxe {

class Denoiser {
public:
    static constexpr int kFrames = 2; // at work at once; the one that came first is done first

    Denoiser() = default;
    Denoiser(const Denoiser&) = delete;
    Denoiser& operator=(const Denoiser&) = delete;
    ~Denoiser() { close(); }

    int open(void* memory_manager, const DSKMG_Param& param);
    int close();
    bool is_open() const { return context_ != nullptr; }

    // Starts to denoise one frame into another one like it, beside the caller where there is a thread for it. Until
    // finish() or abandon() nobody may write to the one or touch the other. `shown` is that of QuietnetParam, and the
    // network sees the frame `gain` times as bright.
    void start(const _tag_RAWImage& noisy, const _tag_RAWImage& frame, View<const std::uint8_t> shown = {},
               float gain = 1);

    // Whether the frame is done, after waiting for it that long at most.
    bool wait_for(const _tag_RAWImage& frame, std::chrono::milliseconds time);

    // Waits for the frame and returns the module's code; when it is not 0, the samples are worth nothing. 0 when it was
    // not started.
    int finish(const _tag_RAWImage& frame);

    // Stops all frames early; their samples are worth nothing.
    void abandon();

private:
    struct Task {
        Denoiser* denoiser;
        QuietnetParam param;
        View<const std::uint16_t> noisy = {};
        View<std::uint16_t> frame = {}; // empty when it has none
        int result = 0;
        Worker worker = {}; // the last member: it ends before what it uses
    };

    static void run(void* task);
    Task* task_of(const std::uint16_t* samples); // null finds a free one
    int finish(Task& task);

    void* memory_manager_ = nullptr;
    QuietnetContext* context_ = nullptr;
    QuietnetParam param_;
    bool prepared_ = false;
    std::atomic<bool> stop_ = false;
    Task tasks_[kFrames] = {{this, {}}, {this, {}}};
};

} // namespace nyxe
