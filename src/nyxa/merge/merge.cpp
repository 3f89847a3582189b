/*
 * Lists the merge modes a capture may take and runs one of them on a burst. multi_frames_denoise
 * first stores the digital gain in the job, then calls the launcher for the mode and hands the job
 * over on success. The other functions are steps around a merge, such as clipping the valid area
 * or limiting the gain.
 */
#include "nyxa/merge/merge.h"

#include <algorithm>

#include "base/log.h"
#include "base/parallel.h"
#include "base/result.h"
#include "nyxa/engine_state.h"

namespace nyxe {

namespace {

int launch(MergeJob& job, MergeMode mode) {
    switch (mode) {
    case MergeMode::kVanto: return mfdenoise(job);
    case MergeMode::kLumfa: return run_lumfa(job);
    case MergeMode::kPlexo: return job.engine.use_plexo ? run_plexo(job) : kUnavailable;
    case MergeMode::kMf: return run_raw_mf(job);
    }
    return KEL_NYXE_ERR_INVALID_PARAM;
}

} // namespace

void copy_above_black(const _tag_RAWImage& frame, View<std::uint16_t> to) {
    parallel_rows(frame.height, frame.width,
                  [&](int y) { copy_above(frame.black_level[0], frame.view().row(y), frame.width, to.row(y)); });
}

// A mode set in the parameters stands alone, with no fallback behind it. Otherwise MF closes the
// list: with use_plexo and a tuned kVanto it reads kPlexo, kVanto, kMf.
std::vector<MergeMode> choose_merges(const Engine& engine, const DSKMG_Param& param, const CaptureTuning& tuning) {
    if (param.merge) return {*param.merge};
    std::vector<MergeMode> merges;
    if (engine.use_plexo) merges.push_back(MergeMode::kPlexo);
    merges.push_back(tuning.merge_mode);
    if (tuning.merge_mode != MergeMode::kMf) merges.push_back(MergeMode::kMf);
    return merges;
}

const char* name_of(MergeMode mode) {
    switch (mode) {
    case MergeMode::kVanto: return "VANTO";
    case MergeMode::kLumfa: return "LUMFA";
    case MergeMode::kPlexo: return "GPU";
    case MergeMode::kMf: return "MF";
    }
    return "";
}

// Edges only move inwards, so repeated calls are harmless to earlier limits. A merged area from 0
// to 4000 still loses its margin and leaves 4 to 3996.
void narrow_valid_area(__tag_rect& area, const __tag_rect& merged) {
    constexpr int kMargin = 4;
    area.left = std::max(area.left, merged.left + kMargin);
    area.top = std::max(area.top, merged.top + kMargin);
    area.right = std::min(area.right, merged.right - kMargin);
    area.bottom = std::min(area.bottom, merged.bottom - kMargin);
}

int multi_frames_denoise(MergeJob& job, MergeMode mode) {
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s in", __func__);
    PRAX_qv::logPrint(PRAX_qv::kDebug, "multi_frames_denoise in, mf_mode=%d", static_cast<int>(mode));
    PRAX_qv::logPrint(PRAX_qv::kInfo, "cameramode %d in, mf_flags: %d", job.param.cameramode, static_cast<int>(mode));
    const _tag_RAWImage& merged = job.frames[0];
    // Has to precede launch, since launchers read it. An adrc_gain below 1 counts as 1 and never
    // darkens.
    job.digital_gain = merged.ispGain * std::max(merged.adrc_gain, 1.0f);
    const int result = launch(job, mode);
    // hand_over empties the callback, so a launcher that has called it already causes no second
    // call.
    if (result == KEL_NYXE_OK) job.hand_over();
    PRAX_qv::logPrint(PRAX_qv::kInfo, "function %s out", __func__);
    return result;
}

float gain_for_denoiser(const _tag_RAWImage& merged) {
    constexpr float kLargest = 1024;
    const float total_gain = merged.sensorGain * merged.ispGain * merged.adrc_gain;
    const bool b_dgain_clip = total_gain > kLargest;
    // Gains of 16, 8 and 16 make 2048, so 0.5 is returned.
    const float taken = b_dgain_clip ? kLargest / total_gain : 1;
    PRAX_qv::logPrint(PRAX_qv::kDebug, "b_dgain_clip: %d, mf_dgain: %f, ex_dgain: %f\n", b_dgain_clip,
                      merged.ispGain * merged.adrc_gain * taken, 1 / taken);
    return taken;
}

} // namespace nyxe
