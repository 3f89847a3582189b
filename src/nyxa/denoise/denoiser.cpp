/*
 * Runs the Quietnet module on up to kFrames frames at once, each in a Task with its own parameters
 * and worker. open() loads the model and start() fills a free task and hands it to its worker,
 * where run() calls the module. A task is found again by the address of its frame's samples and
 * stays taken until finish() or abandon() empties that view. The tasks share one context and one
 * stop flag, and no lock guards them, so calls must not overlap.
 */
#include "nyxa/denoise/denoiser.h"

#include <algorithm>
#include <iterator>

#include "base/guard.h"
#include "base/log.h"
#include "nyxa/tuning/mode_choices.h"

namespace nyxe {

namespace {

using PRAX_qv::logPrint;

// BGGR becomes 0 and other layouts move up by one, so that from 0 upwards no two share a number.
std::uint32_t bayer_phase(int bayer) { return bayer == ZBP_BGGR ? 0 : static_cast<std::uint32_t>(bayer) + 1; }

// Asked by the module between tiles.
std::int64_t asked_to_stop(std::int64_t, std::int64_t, void* stop) {
    return static_cast<std::atomic<bool>*>(stop)->load() ? KEL_NYXE_ERR_CANCELLED : 0;
}

} // namespace

int Denoiser::open(void* memory_manager, const DSKMG_Param& param) {
    memory_manager_ = memory_manager;
    param_ = QuietnetParam();
    param_.iHeight = param.height;
    param_.iWidth = param.width;
    param_.iAdd_noise = 1;
    param_.iModelindex = denoiser_model(param);
    param_.iUse_hta = static_cast<std::uint32_t>(param.use_hta);
    const ModuleVersionInfo* version = Quietnet_GetVersion();
    logPrint(PRAX_qv::kDebug, "quietnet version: %s date:%s ", version->version, version->date);
    logPrint(PRAX_qv::kInfo, "iModelindex=%d,iUse_hta=%d,iAdd_noise=%d", static_cast<int>(param_.iModelindex),
             static_cast<int>(param_.iUse_hta), static_cast<int>(param_.iAdd_noise));
    constexpr int kNoMemoryForModel = 1; // the module's own code for it
    int result = Quietnet_Init(context_, param_);
    // Only this code of Quietnet_Init is translated; others reach the caller unchanged.
    if (result == kNoMemoryForModel) result = KEL_NYXE_ERR_NO_MEMORY;
    if (result == KEL_NYXE_OK) result = Quietnet_Prepare(memory_manager_, context_, param_);
    prepared_ = result == KEL_NYXE_OK;
    if (prepared_)
        for (Task& task : tasks_) task.worker.open();
    if (prepared_) {
        logPrint(PRAX_qv::kInfo, "Quietnet_Init succeed");
    } else {
        logPrint(PRAX_qv::kInfo, "Quietnet_Init failed and error code =%d", result);
        // With prepared_ false this skips Quietnet_Release, but still gives back a context that
        // Quietnet_Init made. The caller gets the first error, not the result of closing.
        close();
    }
    return result;
}

int Denoiser::close() {
    // The workers use the context, so they must be done before it goes. A second close() finds no
    // context and returns KEL_NYXE_OK.
    abandon();
    if (context_ == nullptr) return KEL_NYXE_OK;
    if (prepared_) Quietnet_Release(memory_manager_, context_, param_);
    prepared_ = false;
    const int result = Quietnet_Uninit(context_, param_);
    context_ = nullptr;
    return result;
}

void Denoiser::start(const _tag_RAWImage& noisy, const _tag_RAWImage& frame, View<const std::uint8_t> shown,
                     float gain) {
    // A free task has an empty frame, whose data is null. The caller must finish a frame before
    // starting more than kFrames.
    Task* task = task_of(nullptr);
    QV_ASSERT(is_open() && task != nullptr);
    task->param = param_;
    task->param.iInputBits = static_cast<std::uint32_t>(frame.depth);
    task->param.iOutputBits = task->param.iInputBits;
    task->param.iBlack = noisy.black_level[0];
    task->param.fTotalGain = frame.totalGain;
    task->param.fGainR = task->param.fGainG = task->param.fGainB = gain;
    task->param.iHeight = frame.height;
    task->param.iWidth = frame.width;
    task->param.iBayerPhase = bayer_phase(frame.bayer);
    task->param.shown = shown;
    task->noisy = noisy.view();
    task->frame = frame.view();
    // Last, because run() reads the fields set above from the worker.
    task->worker.start(run, task);
}

void Denoiser::run(void* task) {
    auto& own = *static_cast<Task*>(task);
    Denoiser& self = *own.denoiser;
    logPrint(PRAX_qv::kDebug, "Run_QuietnetThread in");
    own.result = guarded(
        [&] { return Quietnet_Process(self.context_, own.param, own.noisy, own.frame, asked_to_stop, &self.stop_); });
    logPrint(PRAX_qv::kDebug, "Run_QuietnetThread out,ret =%d", own.result);
}

Denoiser::Task* Denoiser::task_of(const std::uint16_t* samples) {
    Task* const found = std::find_if(std::begin(tasks_), std::end(tasks_),
                                     [=](const Task& task) { return task.frame.data() == samples; });
    return found != std::end(tasks_) ? found : nullptr;
}

bool Denoiser::wait_for(const _tag_RAWImage& frame, std::chrono::milliseconds time) {
    Task* task = task_of(frame.data);
    // A frame without a task, never started or already finished, counts as done.
    return task == nullptr || task->worker.wait_for(time);
}

int Denoiser::finish(const _tag_RAWImage& frame) {
    Task* task = task_of(frame.data);
    // Only the first call for a frame can return the module's code: after it the task is free, and
    // a second call gives KEL_NYXE_OK.
    return task != nullptr ? finish(*task) : int{KEL_NYXE_OK};
}

int Denoiser::finish(Task& task) {
    logPrint(PRAX_qv::kDebug, "End_Quietnet_GPU_thread in");
    task.worker.wait();
    // Frees the task, so it must come after the wait: run() passes this view to the module.
    task.frame = {};
    logPrint(PRAX_qv::kDebug, "End_Quietnet_GPU_thread out");
    return task.result;
}

void Denoiser::abandon() {
    // Set before the waits, so that the module can end early, and cleared only after them: frames
    // still at work need to see it, later ones must not.
    stop_ = true;
    for (Task& task : tasks_)
        if (!task.frame.empty()) finish(task);
    stop_ = false;
}

} // namespace nyxe
