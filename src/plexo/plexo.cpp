/*
 * Runs the merge of a burst for a caller, from checking its parameters to handing over the
 * picture. A context lasts from plexo_initialize to plexo_uninitialize and keeps the GPU
 * environment between runs, while the state of a merge lives for one run only. The largest images
 * of a run are released by a worker after the caller has its result, so the next run waits for
 * that worker before it touches them.
 */
#include "plexo/plexo.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <memory>
#include <new>
#include <optional>
#include <vector>

#include "base/legal_notice.h"
#include "base/module_log.h"
#include "base/result.h"
#include "base/worker.h"
#include "plexo/driver.h"

namespace nyxe {

// Members are destroyed from the last to the first: the worker, then the images, then the
// environment that they were made in.
struct plexo_context {
    std::unique_ptr<plexo::OclEnv> env;
    int demosaicMode = 0;
    std::vector<plexo::OclMem> spent; // the largest images of the last run
    Worker beside;                    // gives them back while the caller goes on

    bool open() {
        env = plexo::OclEnv::OclEnvCreate();
        if (env != nullptr) beside.open();
        return env != nullptr;
    }

    // From here until beside.wait() returns, `spent` belongs to the worker.
    void give_back() {
        beside.start([](void* images) { static_cast<std::vector<plexo::OclMem>*>(images)->clear(); }, &spent);
    }
};

namespace {

// Any other answer of the callback lets the run go on.
bool plexo_is_cancelled(const plexo_param& param) {
    return param.callback != nullptr &&
           static_cast<std::int32_t>(param.callback(0, 0, param.userParam)) == KEL_NYXE_ERR_CANCELLED;
}

bool is_complete(const plexo_param& param) {
    // Has to pass before the frames are looked at, as the loop below indexes the array by this
    // count.
    if (param.frameCount < 1 || param.frameCount > plexo_param::kMaxFrames) return false;
    if (param.refIndex < 0 || param.refIndex >= param.frameCount) return false;
    const OvlxImage& first = param.inputImages[0];
    if (first.width < 2 || first.height < 2 || first.width % 2 != 0 || first.height % 2 != 0) return false;
    for (int i = 0; i < param.frameCount; ++i) {
        const OvlxImage& frame = param.inputImages[i];
        if (frame.planes[0] == nullptr || frame.width != first.width || frame.height != first.height) return false;
    }
    if (!param.lscEnable) return true;
    for (const float* plane : param.lscGains)
        if (plane == nullptr) return false;
    // Divides instead of multiplying, so that huge sizes cannot overflow; lscRows is known to be
    // at least 2 by then. Fewer than two points a side would leave nothing to interpolate between.
    return param.lscCols >= 2 && param.lscRows >= 2 && param.lscCols <= KEL_NYXE_LSC_POINTS / param.lscRows;
}

// Logs how long a step took, when the caller wants to know.
class StepTimer {
public:
    StepTimer(const plexo_param& param, const char* step)
        : step_((param.flags & plexo_param::kLogTimes) != 0 ? step : nullptr) {}
    StepTimer(const StepTimer&) = delete;
    StepTimer& operator=(const StepTimer&) = delete;
    ~StepTimer() {
        if (step_ == nullptr) return;
        const auto elapsed = std::chrono::steady_clock::now() - start_;
        const auto microseconds = std::chrono::duration_cast<std::chrono::microseconds>(elapsed).count();
        lumfa::printf("%s time is %llu\n", step_, static_cast<unsigned long long>(microseconds));
    }

private:
    const char* step_;
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

// The reference first.
std::vector<plexo::HostFrame> frames_of(const plexo_param& param) {
    std::vector<plexo::HostFrame> frames;
    for (int i = 0; i < param.frameCount; ++i) frames.push_back({param.inputImages[i].planes[0], param.fds[i]});
    // The others keep their order: with refIndex 2, frames 0 1 2 3 become 2 0 1 3.
    std::rotate(frames.begin(), frames.begin() + param.refIndex, frames.begin() + param.refIndex + 1);
    return frames;
}

void plexo_merge_frames(const plexo::OclEnv& env, plexo::OclMfState& state, const plexo_param& param) {
    {
        const StepTimer timer(param, "ocl");
        state.start();
        state.merge_frame(param.frameCount > 1); // the reference alone: the next frame is taken in
    }
    // The argument of merge_frame tells whether another frame follows: for three frames true,
    // true, false. Cancelling only ends this loop, and the run goes on to finish with the frames
    // merged so far.
    for (int i = 1; i < param.frameCount && !env.failed() && !plexo_is_cancelled(param); ++i) {
        const StepTimer timer(param, "ocl");
        state.merge_frame(i + 1 < param.frameCount);
    }
}

void log_descriptors(const plexo_param& param) {
    if ((param.flags & plexo_param::kLogMetadata) == 0) return;
    for (int i = 0; i < param.frameCount; ++i)
        std::printf("FILE: import/mf_OCL, LINE: %d: %s=%d\n/n", __LINE__, "rpc_fd[i]", param.fds[i]);
}

// Whatever happens, the frames are the caller's again when it ends.
class EndOfRun {
public:
    explicit EndOfRun(plexo_context& context) : context_(context) {}
    EndOfRun(const EndOfRun&) = delete;
    EndOfRun& operator=(const EndOfRun&) = delete;
    ~EndOfRun() {
        // Waits for the GPU before the images go to the worker, on early returns too.
        context_.env->finish();
        context_.give_back();
    }

private:
    plexo_context& context_;
};

int run_on_gpu(plexo_context& context, const plexo::plexo_tuning& tuning, const plexo_param& param) {
    plexo::OclEnv& env = *context.env;
    // Declared before the state and the mapped picture, so that it is destroyed after both.
    const EndOfRun end(context);
    std::optional<plexo::OclMfState> state;
    log_descriptors(param);
    {
        const StepTimer timer(param, "OclMfInit");
        const StepTimer with_lens_shading(param, "OclMfLenshade"); // the same step
        state.emplace(env, tuning, frames_of(param));
    }
    if (env.failed()) return kUnavailable; // most likely for want of memory
    plexo_merge_frames(env, *state, param);
    const plexo::OclMem merged = state->finish();
    // Taken before the reset, which would otherwise release these large images here and keep the
    // caller waiting.
    context.spent = state->largest();
    state.reset(); // the frames are the caller's again
    {
        const StepTimer timer(param, "normalize");
        // Kernels are only queued until now; waiting inside the block puts the rest of their work
        // into the logged time.
        env.finish();
    }
    const ocl::Mapped picture(env, merged, CL_MAP_READ);
    if (env.failed()) return kGpuFailed;
    // The picture is mapped only until this function returns, so the callback has to copy what it
    // wants to keep.
    if (param.finished != nullptr) param.finished(picture.view<std::uint16_t>(), param.userParam);
    return KEL_NYXE_OK;
}

} // namespace

ModuleVersionInfo plexo_version() {
    return {1, 0, 125235020, 37, "Telvane_PLEXO_1.0.125235020.37", "Nov 15 2021, 16:08:40", kLegalNotice};
}

// Clears the whole record, so the caller fills it in afterwards. If anything fails, the context is
// freed here and never reaches the record.
int plexo_initialize(plexo_param* param, std::int32_t demosaicMode) {
    *param = {};
    std::unique_ptr<plexo_context> context(new (std::nothrow) plexo_context);
    if (context == nullptr) return KEL_NYXE_ERR_NO_MEMORY;
    context->demosaicMode = demosaicMode;
    if (!context->open()) return kUnavailable;
    param->context = context.release();
    return KEL_NYXE_OK;
}

bool plexo_reaches_all_memory(const plexo_param& param) {
    const plexo_context* context = param.context;
    return context != nullptr && context->env != nullptr && context->env->device().vendor == ocl::Vendor::kPocl;
}

int plexo_process(plexo_param* param) {
    plexo_context* context = param->context;
    if (context == nullptr) return KEL_NYXE_ERR_NOT_READY;
    param->sensorGain *= 5.0f;
    plexo::plexo_tuning tuning;
    if (!is_complete(*param) || !plexo::plexo_set_tuning(tuning, *param)) return KEL_NYXE_ERR_INVALID_PARAM;
    // The worker may still be clearing `spent` from the last run, and this run assigns to it.
    context->beside.wait();
    if (context->env == nullptr && !context->open()) return kUnavailable;

    tuning.demosaic = context->demosaicMode;
    const int result = run_on_gpu(*context, tuning, *param);
    if (result != KEL_NYXE_OK) { // a GPU that failed once gets a fresh start with the next run
        // The worker may still be releasing images of the environment that goes next.
        context->beside.wait();
        context->env.reset();
    }
    return result;
}

// The timer reads the flags at once and logs on return, so it covers the release of everything in
// the context. A second call finds a null context and deletes nothing.
void plexo_uninitialize(plexo_param* param) {
    const StepTimer timer(*param, "OclMfUnInit");
    delete param->context;
    param->context = nullptr;
}

} // namespace nyxe
