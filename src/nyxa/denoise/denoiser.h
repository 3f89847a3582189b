// The learned denoiser as the pipeline uses it: loaded once, run on one frame at a time beside other stages.
#pragma once

#include <atomic>
#include <thread>

#include "base/records.h"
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

    // Starts to denoise the frame in place on a thread of its own. Nobody may touch its samples until finish() or
    // abandon().
    void start(const _tag_RAWImage& frame);

    // Waits for the frame and returns the module's code; when it is not 0, the samples are worth nothing. 0 when
    // nothing was started.
    int finish();

    // Stops early; the samples are worth nothing.
    void abandon();

private:
    void* memory_manager_ = nullptr;
    QuietnetContext* context_ = nullptr;
    QuietnetParam param_;
    bool prepared_ = false;
    std::thread worker_;
    int result_ = 0;
    std::atomic<bool> stop_ = false;
};

} // namespace nyxe
