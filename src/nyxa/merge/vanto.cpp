// Merges the burst with VANTO, as most camera modes do where no GPU takes it.
#include "vanto/vanto.h"

#include <algorithm>
#include <memory>

#include "base/frame_image.h"
#include "base/log.h"
#include "base/mat.h"
#include "base/parallel.h"
#include "base/spare_memory.h"
#include "nyxa/merge/merge.h"
#include "nyxa/merge/merged_frame.h"
#include "raw/lens_shading.h"

namespace nyxe {

namespace {

using PRAX_qv::logPrint;

int merge(const MergeJob& job, const OvlxImage& output) {
    const _tag_RAWImage& reference = job.frames[0];
    VANTOrawInfo info;
    std::copy(std::begin(reference.black_level), std::end(reference.black_level), info.u32BlackLevel.begin());
    info.fISPGain = job.digital_gain;
    info.fSensorGain = reference.sensorGain;
    BurstRunParams params;
    params.gainLevel = job.tuning.vanto_strength;
    params.DiffTor = job.tuning.vanto_level;
    // The more light there is, the less may pass for noise.
    params.distanceScale = std::clamp((reference.sensorGain * job.digital_gain - 40) / -200 + 1.5f, 1.0f, 1.5f);
    std::vector<OvlxImage> frames;
    for (int i = 0; i < job.count; ++i) frames.push_back(as_image(job.frames[static_cast<std::size_t>(i)]));

    VANTOHandle* handle = nullptr;
    logPrint(PRAX_qv::kInfo, "KVANTO_VANTOPLUS_Init");
    if (const int result = KVANTO_VANTOPLUS_Init(nullptr, handle)) return result;
    const std::unique_ptr<VANTOHandle, void (*)(VANTOHandle*)> owner(handle, KVANTO_VANTOPLUS_Uninit);
    logPrint(PRAX_qv::kInfo, "KVANTO_SetRawInfo");
    KVANTO_SetRawInfo(*handle, info);
    KVANTO_SetCancelled(*handle, [&] { return job.cancelled(); });
    logPrint(PRAX_qv::kInfo, "KVANTO_ProcessFrames_MT");
    if (const int result = KVANTO_ProcessFrames_MT(*handle, frames, 0)) return result;
    logPrint(PRAX_qv::kInfo, "KVANTO_RunVantoplusImage");
    return KVANTO_RunVantoplusImage(*handle, params, output);
}

} // namespace

int mfdenoise(MergeJob& job) {
    const ModuleVersionInfo& version = KVANTO_GetVersion();
    logPrint(PRAX_qv::kInfo, "vanto version:%s date:%s", version.version, version.date);
    const _tag_RAWImage& reference = job.frames[0];
    const cv::Mat samples = spare_mat(reference.height, reference.width, CV_16UC1); // it reads all frames meanwhile
    _tag_RAWImage merged = with_samples(reference, samples);
    const int result = merge(job, as_image(merged));
    logPrint(PRAX_qv::kDebug, "mfdenoise out,errcode=%d", result);
    if (result != KEL_NYXE_OK) return result;
    merged.ispGain = 1; // the digital gain is in the samples already
    apply_lsc_digitalgain(merged, job.gain_map);
    copy_plane(merged.view(), job.output());
    narrow_valid_area(job.param.out_rect, {0, 0, reference.width, reference.height});
    return KEL_NYXE_OK;
}

} // namespace nyxe
