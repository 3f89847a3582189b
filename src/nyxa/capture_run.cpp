/*
 * Drives one capture from its raw frames to the output, and tries to leave a single frame there
 * when the stages fail or are cancelled. run() calls the stages under a guard and then chooses
 * between their picture and the corrected reference. The stages pass their results on through
 * members, so their order matters: a lent frame must be taken back before it is warped, sharpened
 * or fused, and align(), which may run on a worker, must be waited for before its result is read.
 * A cancel is remembered and looked at between stages.
 */
#include "nyxa/capture_run.h"

#include <algorithm>
#include <chrono>

#include "base/guard.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/worker.h"
#include "nyxa/align/warp_exposures.h"
#include "nyxa/denoise/purple_fringe.h"
#include "raw/raw_scale.h"

namespace nyxe {

namespace {

using PRAX_qv::logPrint;

constexpr std::size_t kMostStages = 16; // timing them must never need memory

} // namespace

CaptureRun::CaptureRun(Engine& engine, std::vector<_tag_RAWImage> frames, DSKMG_Param& param, OvlxImage& output,
                       Progress progress)
    : engine_(engine), param_(param), output_(output), progress_(progress), captured_(frames) {
    record_.stages.reserve(kMostStages);
    param_.ai_workmode = engine_.ai_workmode; // only a denoiser that started needs copies to work from
    // captured_ has its own copy of the records by now; preprocess_frames() needs it to start
    // again and to find the index of the reference.
    set_.frames = std::move(frames);
}

CaptureRun::~CaptureRun() {
    // The denoiser belongs to the engine and outlives the run, so it must first let go of the
    // frames it was lent.
    engine_.denoiser.abandon();
    if (RunObserver* observer = RunObserver::of_this_thread()) observer->record = std::move(record_);
}

template <class Stage> auto CaptureRun::timed(const char* name, Stage&& stage) {
    struct Clock {
        ~Clock() {
            const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
            // This may run while an exception unwinds, when a failed allocation would end the
            // program. The constructor has reserved room for kMostStages entries.
            stages.push_back({name, taken.count()});
            logPrint(PRAX_qv::kInfo, "%s took %.1f ms", name, taken.count());
        }
        std::vector<StageTime>& stages;
        const char* name;
        std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
    } const clock{record_.stages, name};
    return stage();
}

int CaptureRun::run() {
    int result = guarded([&] { return run_stages(); });
    if (result == KEL_NYXE_ERR_CANCELLED && record_.ending == Ending::kMerged) return result; // late, and well merged
    // A cancel outranks even success: a picture finished at that moment is replaced by the single
    // frame below.
    if (cancelled_) result = KEL_NYXE_ERR_CANCELLED;
    if (result == KEL_NYXE_OK || result == KEL_NYXE_MERGED_NOT_FUSED) return result;
    engine_.denoiser.abandon();
    if (!has_single_frame()) return result;
    if (cancelled_) return end_with_single_frame(Ending::kNoPicture, result);
    PRAX_qv::notice("the picture is a single frame: error code %d", result);
    // Memory may be short: the frame is there before anything is made of it.
    end_with_single_frame(Ending::kFallback, result);
    guarded([&] { return fall_back(result); });
    return result;
}

// Whether there is a frame to show. Memory may have run out before the exposures were corrected.
bool CaptureRun::has_single_frame() {
    const auto correct = [&] {
        correct_exposures();
        return KEL_NYXE_OK;
    };
    // corrected_ keeps a finished correction from being applied a second time.
    return corrected_ || (!set_.hdr_frames.empty() && guarded(correct) == KEL_NYXE_OK);
}

int CaptureRun::run_stages() {
    prepared_ = timed("prepare", [&] { return preprocess_frames(); });
    if (prepared_ == KEL_NYXE_OK) at_risk_ = nullptr;
    if (set_.hdr_frames.empty()) return prepared_;
    ask(0, 0); // a cancelled capture ends after the next stage, which makes the frame to show
    timed("lens shading", [&] { correct_exposures(); });
    if (prepared_ != KEL_NYXE_OK) return prepared_;
    if (ask_caller(3)) return KEL_NYXE_ERR_CANCELLED;

    lend_darker();
    passed(4);
    if (stopped()) return KEL_NYXE_ERR_CANCELLED;
    Worker beside_merge;
    const bool idle = gpu_merges(); // else there is neither time nor memory to win
    if (idle) {
        beside_merge.open();
        // align() leaves its code in aligned_ and its result in bracket_. Both are plain fields,
        // so this thread may not read them before the wait() below.
        beside_merge.start([](void* run) { static_cast<CaptureRun*>(run)->align(); }, this);
    }
    const auto denoise_merged = [&] { lend(noisy_merged(), merged(), {}, gain_for_denoiser(merged())); };
    if (const int result = timed("merge", [&] { return merge(denoise_merged); })) return result;
    passed(6);
    if (ask_caller(7)) return KEL_NYXE_ERR_CANCELLED;
    passed(8);

    timed("align", [&] { idle ? beside_merge.wait() : align(); });
    if (aligned_ != KEL_NYXE_OK) return aligned_;
    if (bracket_ && set_.tuning.one_exposure == 0)
        param_.out_rect = covered_by_all(bracket_->exposures, param_.out_rect);
    // move_darker() warps set_.frames, into which the denoiser writes this exposure, so that must
    // be complete first.
    if (!highlights_.empty() && engine_.ai_workmode == 1) timed("denoise darker", [&] { take_back_darker(); });
    if (!cancelled_ && bracket_ && !highlights_.empty())
        timed("warp", [&] {
            move_darker();
            // With faces the preparation waits for find_people_and_prepare(), which looks for
            // people in the denoised merge.
            if (!has_faces()) prepare_darker();
        });
    passed(9);
    if (ask_caller(10)) return KEL_NYXE_ERR_CANCELLED;
    timed("denoise merged", [&] { take_back_merged(); });
    if (cancelled_) return KEL_NYXE_ERR_CANCELLED;
    timed("people", [&] { find_people_and_prepare(); });
    if (cancelled_) return KEL_NYXE_ERR_CANCELLED;
    reduce_purple_param(merged(), set_.tuning.purple);
    passed(11);
    timed("sharpen", [&] { sharpen(); });
    // The merged frame is finished here, so a late cancel still delivers it; the ending kMerged
    // tells run() to leave it alone.
    if (ask_caller(14)) return end_with(merged(), Ending::kMerged, KEL_NYXE_ERR_CANCELLED);
    at_risk_ = fuses_at_once() ? "demosaic_g_hdr" : "linearfusion_vantoplus";
    const int result = timed("fuse", [&] { return fuse(); });
    at_risk_ = nullptr;
    if (engine_.ai_workmode == 2) timed("denoise", [&] { denoise_picture(); });
    return result;
}

int CaptureRun::merge_alone() {
    set_.tuning = config_ny_param(param_, set_.frames);
    batchConvertRawBits(set_.frames);
    param_.out_rect = {0, 0, set_.frames[0].width, set_.frames[0].height};
    set_.mf_frames = set_.frames;
    // The first frame serves as the reference. The merge gets no callback, so nothing is lent to
    // the denoiser, and the result is read from the last of mf_frames.
    set_.hdr_frames = {set_.frames[0]};
    make_gain_map();
    const int result = timed("merge", [&] { return merge(); });
    return result == KEL_NYXE_OK ? end_with(noisy_merged(), Ending::kMerged, result) : result;
}

void CaptureRun::passed(int point) { PRAX_qv::logInfo(-1, "POINT%d", point); }

std::int64_t CaptureRun::ask(std::int64_t done, std::int64_t all) {
    if (cancelled_) return KEL_NYXE_ERR_CANCELLED;
    const bool stopped = param_.stop != nullptr && *param_.stop;
    // A stop flag that is set spares the callback, and after a cancel it is not called again.
    cancelled_ = stopped || progress_.callback(done, all, progress_.parameter) == KEL_NYXE_ERR_CANCELLED;
    return cancelled_ ? KEL_NYXE_ERR_CANCELLED : 0;
}

bool CaptureRun::ask_caller(int point) {
    const bool cancelled = stopped();
    if (cancelled) logPrint(PRAX_qv::kInfo, "%s return error code=%d", "check_cancel", KEL_NYXE_ERR_CANCELLED);
    passed(point);
    return cancelled;
}

int CaptureRun::end_with(const _tag_RAWImage& frame, Ending ending, int result) {
    copy_above_black(frame, output_frame().view());
    wrote_output_ = true;
    record_.ending = ending;
    return result;
}

// The reference alone, as bright as a merged frame. It is noisier, but whole.
int CaptureRun::end_with_single_frame(Ending ending, int result) {
    // The run may have narrowed this to what all exposures cover; a single frame covers
    // everything.
    param_.out_rect = {0, 0, output_.width, output_.height};
    const _tag_RAWImage& frame = reference();
    const float gain = std::max(frame.adrc_gain, 1.0f);
    const float white = static_cast<float>(white_level(frame.depth));
    const View<std::uint16_t> to = output_frame().view();
    for (int y = 0; y < frame.height; ++y) { // without a task or an allocation, which may be what failed
        const std::uint16_t* from = frame.view().row(y);
        for (int x = 0; x < frame.width; ++x)
            to.row(y)[x] = static_cast<std::uint16_t>(std::min(static_cast<float>(from[x]) * gain, white));
    }
    wrote_output_ = true;
    record_.ending = ending;
    return result;
}

// Denoises the single frame.
int CaptureRun::fall_back(int result) {
    const int code = result != KEL_NYXE_OK ? result : KEL_NYXE_MERGED_NOT_FUSED;
    if (at_risk_ != nullptr) logPrint(PRAX_qv::kInfo, "%s return error code=%d in", at_risk_, code);
    const _tag_RAWImage& frame = reference();
    // end_with_single_frame() must have run before: the brightened frame in the output plane is
    // now the noisy input, and the samples of the reference receive the result. end_with() copies
    // it back.
    lend(output_frame(), frame);
    timed("denoise", [&] { take_back(output_frame(), frame, set_.tuning.ai_intensity); });
    if (engine_.ai_workmode == 1 && !cancelled_) correct_denoised(output_frame(), frame);
    if (at_risk_ != nullptr) logPrint(PRAX_qv::kInfo, "%s return error code=%d out", at_risk_, code);
    return end_with(frame, Ending::kFallback, result);
}

cv::Mat CaptureRun::output_samples() const {
    // This wraps the caller's plane without a copy, so whatever is written to it lands in the
    // output. The pitch counts bytes.
    return {output_.height, output_.width, CV_16UC1, output_.planes[0], static_cast<std::size_t>(output_.pitches[0])};
}

} // namespace nyxe
