// The learned denoiser as the pipeline uses it: loaded once, run on one frame at a time beside other stages.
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
    Denoiser() = default;
    Denoiser(const Denoiser&) = delete;
    Denoiser& operator=(const Denoiser&) = delete;
    ~Denoiser() { close(); }

    int open(void* memory_manager, const DSKMG_Param& param);
    int close();
    bool is_open() const { return context_ != nullptr; }

    // Starts to denoise the frame in place, beside the caller where there is a thread for it. Nobody may touch its
    // samples until finish() or abandon(). `shown` is that of QuietnetParam.
    void start(const _tag_RAWImage& frame, View<const std::uint8_t> shown = {});

    // Whether the frame is done, after waiting for it that long at most.
    bool wait_for(std::chrono::milliseconds time) { return worker_.wait_for(time); }

    // Waits for the frame and returns the module's code; when it is not 0, the samples are worth nothing. 0 when
    // nothing was started.
    int finish();

    // Stops early; the samples are worth nothing.
    void abandon();

private:
    static void run(void* denoiser);

    void* memory_manager_ = nullptr;
    QuietnetContext* context_ = nullptr;
    QuietnetParam param_;
    bool prepared_ = false;
    std::uint16_t* samples_ = nullptr; // of the frame at work
    int result_ = 0;
    std::atomic<bool> stop_ = false;
    Worker worker_; // the last member: it ends before what it uses
};

} // namespace nyxe
