/*
 * Creates, runs and releases the engine that merges a burst into one picture. Duskmerge_Init
 * stores a new Engine and loads the denoiser and the GPU merger into it; a module that fails to
 * load is mostly done without. Duskmerge_Run hands a list of frames to a CaptureRun, then converts
 * what it wrote to the caller's depth and reports the valid area. merge_burst_alone takes the same
 * way with the merge only, and Duskmerge_Uninit releases the engine and its modules.
 */
#include "nyxa/engine.h"

#include <algorithm>
#include <new>

#include "base/guard.h"
#include "base/legal_notice.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/result.h"
#include "base/rpc_memory.h"
#include "kinetta/kinetta.h"
#include "nyxa/capture_run.h"
#include "nyxa/engine_state.h"
#include "nyxa/prepare/input_log.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

using PRAX_qv::logPrint;

constexpr int kChosenReference = 6; // the caller names the frame that the picture shall show

// Without it pictures keep more of their noise. Only memory that ran out is a reason not to start.
int load_denoiser(void* memory_manager, Engine& engine, const DSKMG_Param& param) {
    // ai_workmode is set on the engine only after success. Otherwise it keeps its 0, which stands
    // for no denoiser, whatever the caller asked for.
    const int result = engine.denoiser.open(memory_manager, param);
    if (result == KEL_NYXE_ERR_NO_MEMORY) return result;
    if (result == KEL_NYXE_OK)
        engine.ai_workmode = param.ai_workmode;
    else
        PRAX_qv::notice("pictures are not denoised: the denoiser did not start, error code %d", result);
    return KEL_NYXE_OK;
}

// Without the GPU bursts are merged on the processor.
void load_plexo(Engine& engine) {
    const ModuleVersionInfo version = plexo_version();
    logPrint(PRAX_qv::kDebug, "plexo_version : %s date: %s", version.version, version.date);
    const int result = plexo_initialize(&engine.plexo, 0);
    // A failure is recorded here and not returned, so Duskmerge_Init still succeeds.
    engine.use_plexo = result == KEL_NYXE_OK;
    if (engine.use_plexo)
        logPrint(PRAX_qv::kInfo, "plexo_initialize succeed");
    else
        PRAX_qv::notice("the processor merges: plexo_initialize failed and error code =%d", result);
}

// The chosen frame counts twice: one copy is merged, the other stays as it is.
class ChosenFrame {
public:
    // The size is in bytes, two for each sample. If the buffer cannot be had, the record still
    // points at the original samples, so test the object before using record().
    explicit ChosenFrame(const _tag_RAWImage& frame) : record_(frame), samples_(2 * as_mat(frame).total()) {
        if (!samples_) return;
        // All other fields stay those of the original. Data, step and descriptor have to change
        // together, since they describe the same memory; the copy has tight rows.
        record_.data = reinterpret_cast<std::uint16_t*>(samples_.data());
        record_.step = 2 * frame.width;
        record_.rpc_fd = samples_.fd();
        copy_plane(frame.view(), record_.view());
    }
    explicit operator bool() const { return static_cast<bool>(samples_); }
    const _tag_RAWImage& record() const { return record_; }

private:
    _tag_RAWImage record_;
    RpcBuffer samples_;
};

// Puts a copy of the chosen frame into the list. An index outside 2..7 or past the end is no
// error: the list stays as it is and the run goes on without a copy.
int add_chosen(const DSKMG_Param& param, std::optional<ChosenFrame>& chosen, std::vector<_tag_RAWImage>& frames) {
    const auto place = static_cast<std::size_t>(std::max(param.ref_idx, 0));
    if (place < 2 || place > 7 || place >= frames.size()) {
        logPrint(PRAX_qv::kInfo, "ref_index out of range: 2~ 7");
        return KEL_NYXE_OK;
    }
    chosen.emplace(frames[place]);
    if (!*chosen) return KEL_NYXE_ERR_NO_MEMORY;
    // The copy takes the chosen index and the original moves up by one: for ref_idx 3 the copy is
    // frame 3 and the original frame 4. The record points into `chosen`, which must live as long
    // as the list is used.
    frames.insert(frames.begin() + static_cast<std::ptrdiff_t>(place), chosen->record());
    for (std::size_t i = 0; i < frames.size(); ++i)
        logPrint(PRAX_qv::kDebug, "input_new[%02d] rpc_fd=%d", static_cast<int>(i), frames[i].rpc_fd);
    return KEL_NYXE_OK;
}

// Takes white balance out of what the run has written and brings it to the depth of the frames.
void finish_output(const CaptureRun& run, int bits, OvlxImage& output) {
    if (!run.wrote_output()) return;
    const _tag_RAWImage& reference = run.reference();
    // Only wraps plane 0, so the scaling below writes straight into the caller's buffer.
    cv::Mat picture(output.height, output.width, CV_16UC1, output.planes[0],
                    static_cast<std::size_t>(output.pitches[0]));
    // A power of two: output with two bits fewer than the working depth is scaled by 0.25.
    const float scale = static_cast<float>(1 << bits) / static_cast<float>(1 << kWorkingBits);
    revert_scale_colors(picture, reference.awb_gain, reference.bayer, scale, bits);
}

// Empty without a picture; all of a picture that names no smaller one.
__tag_rect valid_area(const CaptureRun& run, const __tag_rect& narrowed, const OvlxImage& output) {
    if (!run.wrote_output()) return {};
    const bool empty = narrowed.right <= narrowed.left || narrowed.bottom <= narrowed.top;
    return empty ? __tag_rect{0, 0, output.width, output.height} : narrowed;
}

} // namespace

int Duskmerge_Init(void* memory_manager, Engine*& engine, const DSKMG_Param& param) {
    PRAX_qv::setLogLevel(static_cast<int>(param.loglevel));
    logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    logPrint(PRAX_qv::kInfo, "loglevel=%d,workBuffer=%p,handle=%p", static_cast<int>(param.loglevel), memory_manager,
             static_cast<void*>(engine));
    logPrint(PRAX_qv::kInfo, "width=%d,height=%d,platform=%d,cameramode=%d,camerastate=%d,scene_mode=%d", param.width,
             param.height, param.platform, param.cameramode, param.camerastate, param.scene_mode);
    logPrint(PRAX_qv::kInfo, "ai_workmode=%d,ai_model_index=%d,use_plexo=%d,enable_hvx=%d", param.ai_workmode,
             param.ai_model_index, static_cast<int>(param.use_plexo), static_cast<int>(param.enable_hvx));
    QV_ASSERT(param.width >= 4 && param.height >= 4);
    QV_ASSERT(param.ai_workmode >= 0 && param.ai_workmode <= 2);

    // Stored in the caller's reference before any module loads, so that after a failure below the
    // caller can still pass it to Duskmerge_Uninit.
    engine = new (std::nothrow) Engine;
    if (engine == nullptr) return KEL_NYXE_ERR_NO_MEMORY;
    if (param.ai_workmode != 0)
        if (const int result = load_denoiser(memory_manager, *engine, param)) return result;
    if (param.use_plexo != 0) load_plexo(*engine);
    logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return KEL_NYXE_OK;
}

int Duskmerge_Run(void* memory_manager, Engine* engine, const std::vector<_tag_RAWImage>& frames, DSKMG_Param& param,
                  OvlxImage& output, KEL_NYXE_ProgressCallback callback, void* callback_parameter) {
    if (engine == nullptr) return KEL_NYXE_ERR_NOT_READY;
    const ModuleVersionInfo& kernels = *kinetta_GetVersion();
    logPrint(PRAX_qv::kInfo, "\nkinetta version:%s date:%s", kernels.version, kernels.date);
    param_log(memory_manager, engine, frames, param, output);
    // Declared before `run` and therefore destroyed after it: the run may hold a record that
    // points into this copy.
    std::optional<ChosenFrame> chosen;
    std::optional<CaptureRun> run;
    const auto begin = [&]() -> int {
        // A fresh list for each call of begin. Were the list kept outside, a second attempt would
        // insert the chosen frame twice.
        std::vector<_tag_RAWImage> own = frames;
        if (param.camerastate == kChosenReference)
            if (const int result = add_chosen(param, chosen, own)) return result;
        run.emplace(*engine, std::move(own), param, output, Progress{callback, callback_parameter});
        return KEL_NYXE_OK;
    };
    // Without a CaptureRun there is nothing to finish, so param.out_rect and the output are left
    // alone here.
    if (const int result = guarded_twice(begin)) return result;
    const int result = run->run();
    // Done whatever run() returned: wrote_output(), not the result code, decides whether there is
    // a picture to convert.
    finish_output(*run, frames[0].depth, output);
    param.out_rect = valid_area(*run, param.out_rect, output);
    logPrint(PRAX_qv::kInfo, "%s return error code=%d", __func__, result);
    return result;
}

int merge_burst_alone(void*, Engine* engine, const std::vector<_tag_RAWImage>& frames, DSKMG_Param& param,
                      OvlxImage& output) {
    if (engine == nullptr) return KEL_NYXE_ERR_NOT_READY;
    // Stands in for the progress callback, which may not be null. It returns 0, as 6 would cancel
    // the run.
    const auto go_on = [](std::int64_t, std::int64_t, void*) -> std::int64_t { return 0; };
    CaptureRun run(*engine, frames, param, output, {go_on, nullptr});
    const int result = run.merge_alone();
    finish_output(run, frames[0].depth, output);
    return result;
}

int Duskmerge_Uninit(void*, Engine* engine) {
    logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    if (engine == nullptr) return KEL_NYXE_ERR_NO_MEMORY;
    // The result is kept until the end, so a denoiser that fails to close does not stop the rest
    // from being released.
    const int result = engine->denoiser.close();
    plexo_uninitialize(&engine->plexo);
    delete engine;
    logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return result;
}

const ModuleVersionInfo* engine_version() {
    // Static, so the pointer stays valid without an engine and the caller has nothing to free.
    static const ModuleVersionInfo version = {
        6, 0, 125233004, 186, "Telvane_DUSK_MERGE_6.0.125233004.186", "Mar  2 2023, 14:27:26", kLegalNotice};
    return &version;
}

} // namespace nyxe
