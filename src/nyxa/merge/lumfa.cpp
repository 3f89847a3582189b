// Merges frames with LUMFA: whole bursts in its own mode, and the middle exposures of every capture.
#include <algorithm>

#include "base/frame_image.h"
#include "base/log.h"
#include "base/parallel.h"
#include "lumfa/lumfa.h"
#include "nyxa/merge/merge.h"
#include "nyxa/tuning/mode_choices.h"
#include "raw/lens_shading.h"

namespace nyxe {

namespace {

md describe(const std::vector<_tag_RAWImage>& frames, int count, Method method) {
    const _tag_RAWImage& first = frames[0];
    md record;
    lumfa_init(record);
    record.method = method;
    record.stepmask = kLumfaMerge;
    record.idxref = 0;
    record.count = std::min(count, LUMFA_MaxInput); // a longer burst does without its last frames
    std::transform(frames.begin(), frames.begin() + record.count, record.input.begin(), as_image);
    for (std::size_t i = 0; i < 4; ++i) record.blacklevel[i] = static_cast<std::int32_t>(first.black_level[i]);
    record.wbbgr = {first.awb_gain[2], first.awb_gain[1], first.awb_gain[0]};
    record.sensorgain = first.sensorGain;
    record.shutter = first.shutter;
    record.luxindex = static_cast<float>(first.luxIndex);
    return record;
}

} // namespace

int run_lumfa(MergeJob& job) {
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s in", __func__);
    const ModuleVersionInfo version = lumfa_version();
    PRAX_qv::logPrint(PRAX_qv::kInfo, "lumfa version:%s date:%s", version.version, version.date);
    const _tag_RAWImage& first = job.frames[0];
    md record = describe(job.frames, static_cast<int>(job.frames.size()), job.param.methods.merge);
    record.ispgain = job.digital_gain;
    const bool plain = record.method == Method::kPlain;
    record.csvar = first.luxIndex >= 451 ? 8.0f : plain ? 4.0f : 3.0f; // 4 gains half a dB but costs fine detail
    record.tilesize = first.luxIndex >= 451 ? 64 : 32;
    if (const std::optional<LumfaTuning>& tuning = job.tuning.lumfa) {
        record.csvar = tuning->csvar;
        record.tilesize = tuning->tilesize;
        record.sensorgain *= tuning->gain;
    }
    correct_gains(record);
    const int result = lumfa_run(record);
    if (result != KEL_NYXE_OK) return result;
    narrow_valid_area(job.param.out_rect, record.croprect);
    _tag_RAWImage merged = first; // the digital gain is in the samples already
    merged.ispGain = 1.0f;
    apply_lsc_digitalgain(merged, job.gain_map, kMergedBlack);
    copy_plane(first.view(), job.output());
    PRAX_qv::logPrint(PRAX_qv::kDebug, "%s out", __func__);
    return KEL_NYXE_OK;
}

int lumfa_merge_frames(std::vector<_tag_RAWImage>& frames, int count, bool low_noise, DSKMG_Param& param) {
    md record = describe(frames, count, param.methods.merge);
    // The digital gain is applied later, with lens shading; here it only says how much noise to expect.
    record.sensorgain *= frames[0].ispGain;
    record.csvar = low_noise ? 4.0f : 16.0f;
    const int result = lumfa_run(record);
    if (result == KEL_NYXE_OK) narrow_valid_area(param.out_rect, record.croprect);
    return result;
}

} // namespace nyxe
