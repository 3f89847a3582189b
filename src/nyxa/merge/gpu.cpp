// Merges the burst on the GPU, with PLEXO: it goes there as it is and comes back as one colour picture.
#include <algorithm>

#include "base/frame_image.h"
#include "base/log.h"
#include "base/parallel.h"
#include "nyxa/engine_state.h"
#include "nyxa/merge/bgr_to_bayer.h"
#include "nyxa/merge/merge.h"
#include "nyxa/merge/merged_frame.h"
#include "plexo/plexo.h"

namespace nyxe {
namespace {

// Hands the merge's questions and its picture on to the caller. A cancelled merge ends early but doesn't say so: this
// remembers it.
struct Caller {
    MergeJob& job;
    bool cancelled = false;

    static std::int64_t ask(std::int64_t done, std::int64_t all, void* parameter) {
        auto& caller = *static_cast<Caller*>(parameter);
        if (caller.job.callback == nullptr) return 0;
        const std::int64_t answer = caller.job.callback(done, all, caller.job.callback_parameter);
        caller.cancelled |= static_cast<std::int32_t>(answer) == KEL_NYXE_ERR_CANCELLED;
        return answer;
    }

    static void take(View<const std::uint16_t> merged, void* parameter) {
        const auto& [job, cancelled] = *static_cast<Caller*>(parameter);
        if (cancelled) return;
        const _tag_RAWImage& reference = job.frames[0];
        BGRInvert2bayer(merged, job.output(), reference.bayer);
        narrow_valid_area(job.param.out_rect, {0, 0, reference.width, reference.height});
        job.hand_over();
    }
};

void describe_scene(const MergeJob& job, plexo_param& plexo) {
    const _tag_RAWImage& reference = job.frames[0];
    std::ranges::copy(reference.black_level, plexo.blackLevel);
    for (int colour = 0; colour < 3; ++colour) plexo.wbGain[colour] = reference.awb_gain[2 - colour];
    plexo.sensorGain = reference.sensorGain;
    plexo.gainDivisor = job.tuning.plexo_gain_div;
    plexo.ispGain = job.digital_gain;
    plexo.mergedBlack = kMergedBlack;

    const _tag_KEL_LenshadingTable& shading = job.param.lensShading;
    plexo.lscEnable = shading.enable_lsc != 0;
    plexo.lscCols = shading.lsc_w;
    plexo.lscRows = shading.lsc_h;
    for (int channel = 0; channel < 4; ++channel) plexo.lscGains[channel] = shading.table[channel];
}

void describe_images(const MergeJob& job, plexo_param& plexo) {
    plexo.frameCount = job.count;
    plexo.refIndex = 0;
    constexpr int kInPlace = 1; // as any descriptor says
    const bool all_in_place = plexo_reaches_all_memory(plexo);
    for (int i = 0; i < job.count; ++i) {
        const _tag_RAWImage& frame = job.frames[i];
        plexo.inputImages[i] = as_image(frame);
        plexo.fds[i] = all_in_place ? kInPlace : frame.rpc_fd;
        PRAX_qv::logPrint(2, "input[%02d] rpc_fd=%d", i, frame.rpc_fd);
    }
}

} // namespace

int run_plexo(MergeJob& job) {
    const ModuleVersionInfo version = plexo_version();
    PRAX_qv::logPrint(1, "PLEXO_Version:%s date:%s", version.version, version.date);
    if (job.count < 1 || job.count > plexo_param::kMaxFrames) return KEL_NYXE_ERR_INVALID_PARAM;

    plexo_param& plexo = job.engine.plexo;
    describe_scene(job, plexo);
    describe_images(job, plexo);
    Caller caller{job};
    plexo.callback = Caller::ask;
    plexo.finished = Caller::take;
    plexo.userParam = &caller;
    if (const int result = plexo_process(&plexo); result != KEL_NYXE_OK) return result;
    if (caller.cancelled) return KEL_NYXE_ERR_CANCELLED;
    PRAX_qv::logPrint(2, "plexo out");
    return KEL_NYXE_OK;
}

} // namespace nyxe
