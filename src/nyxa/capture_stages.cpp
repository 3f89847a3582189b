// What happens to the frames in each stage of a run; capture_run.cpp says in which order.
#include <algorithm>

#include "base/guard.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/result.h"
#include "base/spare_memory.h"
#include "nyxa/align/warp_exposures.h"
#include "nyxa/capture_run.h"
#include "nyxa/deghost/bright_ghosts.h"
#include "nyxa/deghost/doubts.h"
#include "nyxa/demosaiced/luma_fusion.h"
#include "nyxa/denoise/blue_lights.h"
#include "nyxa/denoise/soft_calming.h"
#include "raw/lens_shading.h"
#include "vanto/raw_sharpen.h"
#include "vanto/structure_sharpen.h"

namespace nyxe {

namespace {

using PRAX_qv::logPrint;

// The caller's parameter is a record whose third word may say where to put the reference.
void report_reference(const Progress& progress, std::int32_t ref_idx) {
    if (progress.parameter == nullptr) {
        logPrint(PRAX_qv::kInfo, "user_data is nullptr");
        return;
    }
    // A parameter that is not null must point to at least three pointers; where they have 8 bytes,
    // the third lies at byte 16.
    auto* place = static_cast<std::int32_t* const*>(progress.parameter)[2];
    if (place == nullptr) return;
    *place = ref_idx;
    logPrint(PRAX_qv::kInfo, "user_data->ref_idx=%d", ref_idx);
}

void log_camera(const DSKMG_Param& param) {
    logPrint(PRAX_qv::kInfo, "the address of pDskaram is =%p", static_cast<const void*>(&param));
    logPrint(PRAX_qv::kInfo, "the address of cameramode is =%p", static_cast<const void*>(&param.cameramode));
    logPrint(PRAX_qv::kInfo, "cameramode is =%d", param.cameramode);
}

GhostMasks deghost_hardmask(const std::vector<AlignedExposure>& exposures, const CaptureTuning& tuning, float gain,
                            Method method) {
    logPrint(PRAX_qv::kDebug, "%s in", __func__);
    GhostMasks masks = calc_ghost_area(exposures, tuning, gain, method);
    logPrint(PRAX_qv::kDebug, "%s out", __func__);
    return masks;
}

View<std::uint16_t> convertRaw2Ovlx(const _tag_RAWImage& frame) {
    logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    const View<std::uint16_t> samples = frame.view();
    logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return samples;
}

void raw_sharp(const _tag_RAWImage& merged, const _tag_RAWImage& sharp, int strength, Method method) {
    logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    const View<std::uint16_t> from = convertRaw2Ovlx(merged), to = convertRaw2Ovlx(sharp);
    if (method == Method::kPlain)
        KVANTO_RawSharpen(from, to, sharp.depth, sharp.bayer, {.sharpLevel = strength, .baseSharpLevel = strength});
    else
        sharpen_structure(from, to, sharp.depth, strength);
    logPrint(PRAX_qv::kInfo, "function %s out", __func__);
}

} // namespace

int CaptureRun::preprocess_frames() {
    const auto prepare = [&] { return preprocess(set_, param_); };
    int result = guarded(prepare);
    if (!set_.at_work) { // memory ran out before any sample was changed
        set_.frames = captured_;
        // The second try starts from the capture order, whatever the first one did to set_.frames.
        // If it fails with at_work still false, its code goes back without a frame being chosen.
        result = guarded(prepare);
    }
    if (result == KEL_NYXE_OK)
        report_reference(progress_, param_.ref_idx);
    else if (set_.at_work)
        set_.hdr_frames = {set_.frames.back()}; // no bracket, or no memory to prepare it: the last frame has to do
    else
        return result;
    // Frames are told apart by the address of their samples. After a success the reference is a
    // copy, which captured_ does not hold, so its source is looked up; the last frame, used after
    // a failure, is found by its own address. The index counts from 0 and equals captured_.size()
    // when nothing matches.
    const std::uint16_t* samples = result == KEL_NYXE_OK ? set_.reference_source : reference().data;
    const auto place = std::ranges::find(captured_, samples, &_tag_RAWImage::data);
    record_.reference = static_cast<int>(place - captured_.begin());
    logPrint(PRAX_qv::kInfo, "the picture stands on frame %d; %d frames of its exposure are merged", record_.reference,
             static_cast<int>(set_.mf_frames.size()));
    passed(1);
    return result;
}

void CaptureRun::make_gain_map() {
    if (gain_map_.empty()) gain_map_ = spare_mat();
    // create() keeps a buffer that already has this size and type. That is how the map gets into
    // the output plane when correct_exposures() has pointed gain_map_ there.
    gain_map_.create(reference().height, reference().width, CV_16UC1);
    lsc_resize(param_.lensShading, gain_map_, reference().bayer, reference().awb_gain);
}

void CaptureRun::correct_exposures() {
    // Merges on the processor need the map too. The GPU has one of its own.
    const bool for_gpu = gpu_merges();
    // The map is needed only during this stage, and the output plane is free until lend_darker()
    // puts a frame there.
    if (for_gpu) gain_map_ = output_samples();
    make_gain_map();
    for (_tag_RAWImage& frame : set_.hdr_frames) {
        apply_lsc_digitalgain(frame, gain_map_);
        frame = with_black(frame, 0);
    }
    corrected_ = true;
    // This has to happen before lend_darker() fills the same plane. If the GPU then turns out to
    // be unavailable, merge() finds the map empty and makes a new one in spare memory.
    if (for_gpu) gain_map_.release();
    passed(2);
}

int CaptureRun::merge(std::function<void()> ready) {
    MergeJob job = {.engine = engine_,
                    .frames = set_.mf_frames,
                    .gain_map = gain_map_,
                    .param = param_,
                    .tuning = set_.tuning,
                    .ask = [this](std::int64_t done, std::int64_t all) { return ask(done, all); },
                    .ready = std::move(ready)};
    const auto merge_by = [&](MergeMode mode) {
        if (mode == MergeMode::kPlexo)
            return_spare_memory(); // the GPU needs so much
        else if (gain_map_.empty())
            make_gain_map();
        return multi_frames_denoise(job, mode);
    };
    log_camera(param_);
    int result = kUnavailable;
    for (const MergeMode mode : choose_merges(engine_, param_, set_.tuning)) {
        result = merge_by(mode);
        logPrint(PRAX_qv::kInfo, "merge by %s: result %d", name_of(mode), result);
        // Only kUnavailable leads on to the next mode. A GPU that fails on the way ends the loop,
        // so this run has no merge, and run() turns to the single frame.
        if (result != kUnavailable) break;
        PRAX_qv::notice("the merge by %s is not available now", name_of(mode));
    }
    if (result == kGpuFailed) {
        PRAX_qv::notice("the GPU failed: from now on the processor merges");
        engine_.use_plexo = false;
    }
    merged() = with_black(merged(), 0); // once it holds a picture
    // The map may lie in spare memory, so it is let go before that memory is returned.
    gain_map_.release();
    return_spare_memory(); // the next stages need less of it, and other memory
    passed(5);
    return result;
}

void CaptureRun::align() {
    // On a worker there is no caller to catch an exception or take a return value, so the guard's
    // code is stored in aligned_.
    aligned_ = guarded([&] {
        const bool alone = set_.tuning.one_exposure != 0;
        const std::vector<_tag_RAWImage> frames = alone ? std::vector{reference()} : set_.hdr_frames;
        std::vector<AlignedExposure> exposures = get_warp_matrix(frames, set_.tuning, param_.methods.camera_motion);
        // A cancel is no failure here: aligned_ becomes OK while bracket_ stays empty, which is
        // why run_stages() tests bracket_ as well.
        if (cancelled_) return KEL_NYXE_OK;
        GhostMasks masks = alone
                               ? GhostMasks()
                               : deghost_hardmask(exposures, set_.tuning, reference().totalGain, param_.methods.ghosts);
        bracket_ = {std::move(exposures), People(), std::move(masks)};
        return KEL_NYXE_OK;
    });
}

void CaptureRun::move_darker() {
    std::vector<cv::Mat> spares;
    // The first and the last frame are left out, as the denoiser may still be making the one from
    // the other. Of five frames, 1, 2 and 3 are scratch.
    for (std::size_t i = 1; i + 1 < set_.mf_frames.size(); ++i) spares.push_back(as_mat(set_.mf_frames[i]));
    // The denoiser has had only the exposure next to the reference.
    const bool several = bracket_->exposures.size() > 2;
    const bool softly = param_.methods.calming == Method::kPlain;
    // frames[0] is the darkest. In mode 1 with two exposures it is the one that the denoiser has
    // had; with three it still has its noise and is calmed here. In mode 0 it is calmed for any
    // number, and in mode 2 the finished picture is denoised instead.
    if (!fuses_at_once() && (engine_.ai_workmode == 0 || (engine_.ai_workmode == 1 && several)))
        softly ? calm_softly(set_.frames[0], set_.tuning) : calm_darkest(set_.frames[0], set_.tuning);
    calm_blue_lights(set_.frames, bracket_->exposures, set_.tuning);
    moved_ = raw_warp(set_.frames, bracket_->exposures, spares, param_.methods.warp);
    // The warp comes first, because the masks are laid over the exposures in their new place.
    mend_bright_ghosts(moved_, bracket_->masks.bright_ghosts, reference().bayer, set_.tuning, spares[0]);
    if (!fuses_at_once()) prepare_darkest(*bracket_, moved_, reference().depth, set_.tuning);
}

void CaptureRun::prepare_darker() {
    if (!fuses_at_once())
        darker_ = pre_linear_fusion(*bracket_, moved_, reference(), set_.tuning, param_.methods.fusion);
}

// People may decide which exposure is shown where they stand, and they are found when the picture has lost its noise.
void CaptureRun::find_people_and_prepare() {
    if (!has_faces()) return;
    bracket_->people = find_people(bracket_->exposures, merged(), param_.faceInfo, set_.tuning);
    record_.portrait = bracket_->people.mask;
    // moved_ is empty when the darker exposures were not warped, and then there is nothing to
    // prepare.
    if (!moved_.empty() && !stopped()) prepare_darker();
}

void CaptureRun::sharpen() {
    const int sharpness = set_.tuning.sharpness;
    logPrint(PRAX_qv::kInfo, "%s %d\n", "sharpness:", sharpness);
    if (sharpness >= 1) {
        const _tag_RAWImage sharp = with_samples(merged(), as_mat(noisy_merged())); // whose noise nobody needs any more
        raw_sharp(merged(), sharp, sharpness, param_.methods.sharpening);
        // From here on merged() and noisy_merged() share their samples, so the back-fill must be
        // over. With a sharpness below 1 the denoised frame stays where it was.
        merged() = sharp;
    }
    passed(12);
}

FusionResult CaptureRun::fuse_into_output(const _tag_RAWImage& shown) {
    // In mode 1 the noisy copy of the next darker exposure may lie in this plane and is lost with
    // the first writes. The fusion gets that exposure from moved_ or darker_ instead.
    cv::Mat picture = output_samples();
    if (fuses_at_once())
        return demosaic_g_hdr(*bracket_, moved_, set_.hdr_frames[0].totalGain, shown, set_.tuning, picture);
    if (set_.tuning.one_exposure != 0) {
        brighten_alone(*bracket_, shown, set_.tuning, param_.methods.tone, picture);
        return FusionResult::kFused;
    }
    cv::Mat work = spare_mat();
    return linearfusion_vantoplus(*bracket_, darker_, shown, set_.tuning, param_.methods, work, picture);
}

int CaptureRun::fuse() {
    const bool lost = merge_in_doubt(*bracket_, reference(), merged());
    if (lost) {
        PRAX_qv::notice("the merge went wrong: the picture is a single frame");
        // This fills the output plane, which fall_back() needs as its noisy input, and opens
        // out_rect to the whole frame again. fall_back() leaves the denoised result in the
        // reference too, and that is then fused in place of the merge.
        end_with_single_frame(Ending::kFallback, KEL_NYXE_OK);
        fall_back(KEL_NYXE_OK);
        if (cancelled_) return KEL_NYXE_ERR_CANCELLED;
    }
    const _tag_RAWImage& shown = lost ? reference() : merged();
    if (set_.tuning.one_exposure == 0 && set_.tuning.demosaic_mode != 0 && !fuses_at_once()) calm_merged(shown);
    const FusionResult result = fuse_into_output(shown);
    wrote_output_ = true;
    passed(15);
    // The ending stays kFallback, and the run counts as a success even if the fusion could not add
    // the darker exposures.
    if (lost) return KEL_NYXE_OK;
    const bool fused = result == FusionResult::kFused;
    record_.ending = fused ? Ending::kFused : Ending::kMerged;
    return fused ? KEL_NYXE_OK : KEL_NYXE_MERGED_NOT_FUSED;
}

} // namespace nyxe
