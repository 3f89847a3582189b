// Merges the burst with VANTO, as most camera modes do where no GPU takes it.
#include "vanto/vanto.h"

#include <algorithm>
#include <memory>

#include "base/bayer.h"
#include "base/frame_image.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/ovlx_image.h"
#include "base/parallel.h"
#include "base/spare_memory.h"
#include "nyxa/merge/merge.h"
#include "raw/lens_shading.h"

namespace nyxe {

namespace {

using PRAX_qv::logPrint;

using Handle = std::unique_ptr<VANTOHandle, void (*)(VANTOHandle*)>;

// Produces the output from frames that the handle has already processed. Only the plain method
// needs a second image, for the weights, which lives no longer than this call.
int run(const MergeJob& job, VANTOHandle& handle, const BurstRunParams& params, const OvlxImage& output) {
    logPrint(PRAX_qv::kInfo, "KVANTO_RunVantoplusImage");
    if (job.param.methods.merge != Method::kPlain) return KVANTO_RunVantoplusImage(handle, params, output);
    // The plain method always tells how much the frames counted where. Nobody asks yet.
    OvlxImage* weights = nullptr;
    // A quarter of the output each way: 4000 x 3000 gives 1000 x 750.
    const int made = createOvlxImage(&weights, output.width / 4, output.height / 4, output.pixelFormat, nullptr);
    if (made != KEL_NYXE_OK) return made;
    // The result is kept rather than returned at once, so that the weights are released after a
    // failure, too.
    const int result = KVANTO_RunVantoplusImage(handle, params, output, raw_view(*weights));
    releaseOvlxImage(&weights, nullptr);
    return result;
}

// `valid` becomes the part of the picture that all frames show.
int merge(const MergeJob& job, const OvlxImage& output, __tag_rect& valid) {
    const _tag_RAWImage& reference = job.frames[0];
    // Green is fixed at 1 here; awb_gain[1] is not read.
    const float balance[3] = {reference.awb_gain[0], 1, reference.awb_gain[2]};
    VANTOrawInfo info;
    std::copy(std::begin(reference.black_level), std::end(reference.black_level), info.u32BlackLevel.begin());
    info.fISPGain = job.digital_gain;
    info.fSensorGain = reference.sensorGain;
    info.fWBGain = bayer_spread(balance, reference.bayer);
    logPrint(PRAX_qv::kInfo, "VANTOrawInfo.fISPGain: %d", static_cast<int>(info.fISPGain));
    // The distance scale below depends on sensor gain times digital gain: 1.5 up to 40, 1.25 at
    // 90, and 1 from 140 on.
    BurstRunParams params;
    params.gainLevel = job.tuning.vanto_strength;
    params.DiffTor = job.tuning.vanto_level;
    // The more light there is, the less may pass for noise.
    params.distanceScale = std::clamp((reference.sensorGain * job.digital_gain - 40) / -200 + 1.5f, 1.0f, 1.5f);
    std::vector<OvlxImage> frames;
    for (const _tag_RAWImage& frame : job.frames) {
        logPrint(PRAX_qv::kInfo, "convertRaw2Ovlx: %d", static_cast<int>(frames.size()));
        frames.push_back(as_image(frame));
    }
    logPrint(PRAX_qv::kInfo, "pImgOut->pixelFormat:%d", static_cast<int>(output.pixelFormat));
    logPrint(PRAX_qv::kInfo, "width:%d, height: %d", output.width, output.height);

    VANTOHandle* handle = nullptr;
    logPrint(PRAX_qv::kInfo, "KVANTO_VANTOPLUS_Init");
    // A failed start returns before the owner exists, so Uninit is not called for it.
    if (const int result = KVANTO_VANTOPLUS_Init(nullptr, handle, job.param.methods.merge)) return result;
    // From here on, each return also shuts the handle down, including those after a failed or
    // cancelled step.
    const Handle owner(handle, [](VANTOHandle* old) {
        logPrint(PRAX_qv::kInfo, "KVANTO_VANTOPLUS_Uninit");
        KVANTO_VANTOPLUS_Uninit(old);
    });
    logPrint(PRAX_qv::kInfo, "KVANTO_WorkModeSet");
    KVANTO_WorkModeSet(*handle, VantoWorkMode::kAllFramesReady);
    logPrint(PRAX_qv::kInfo, "KVANTO_SetRawInfo");
    KVANTO_SetRawInfo(*handle, info);
    // The callback holds a reference to the job. That works because the owner ends the handle
    // before this function returns.
    KVANTO_SetCancelled(*handle, [&] { return job.cancelled(); });
    // Whether a frame of another exposure could follow the burst. Only finished pictures have use for it.
    logPrint(PRAX_qv::kInfo, "lastFrameFlag: %d", job.param.camerastate != 1 && job.param.scene_mode != 6);
    logPrint(PRAX_qv::kInfo, "KVANTO_ProcessFrames_MT");
    if (const int result = KVANTO_ProcessFrames_MT(*handle, frames, 0)) return result;
    // Other methods leave `valid` as the caller set it. The rectangle has to be read while the
    // handle still exists.
    if (job.param.methods.merge == Method::kPlain) valid = KVANTO_ValidRect(*handle);
    return run(job, *handle, params, output);
}

} // namespace

// Merges into a spare buffer, applies lens shading there, and only then writes to job.output().
// That view is the last frame of the burst, which is itself an input, so writing to it earlier
// would spoil the merge.
int mfdenoise(MergeJob& job) {
    logPrint(PRAX_qv::kDebug, "mfdenoise in");
    const ModuleVersionInfo& version = KVANTO_GetVersion();
    logPrint(PRAX_qv::kInfo, "vanto version:%s date:%s", version.version, version.date);
    logPrint(PRAX_qv::kInfo, "denoiseNum: %d", static_cast<int>(job.frames.size()));
    const _tag_RAWImage& reference = job.frames[0];
    const cv::Mat samples = spare_mat(reference.height, reference.width, CV_16UC1); // it reads all frames meanwhile
    _tag_RAWImage merged = with_samples(reference, samples);
    // Starts as the whole picture, so a method that reports no rectangle loses just the margin of
    // narrow_valid_area.
    __tag_rect valid = {0, 0, reference.width, reference.height};
    const int result = merge(job, as_image(merged), valid);
    logPrint(PRAX_qv::kDebug, "mfdenoise out,errcode=%d", result);
    // After a failure neither the output copy nor the change to out_rect takes place.
    if (result != KEL_NYXE_OK) return result;
    merged.ispGain = 1; // the digital gain is in the samples already
    logPrint(PRAX_qv::kInfo, "apply_lsc_digitalgain");
    apply_lsc_digitalgain(merged, job.gain_map, kMergedBlack);
    copy_plane(merged.view(), job.output());
    narrow_valid_area(job.param.out_rect, valid);
    return KEL_NYXE_OK;
}

} // namespace nyxe
