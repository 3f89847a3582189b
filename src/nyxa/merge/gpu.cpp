// Merges the burst on the GPU, with PLEXO: it goes there as it is and comes back as one colour picture.
#include <algorithm>
#include <array>

#include "base/bayer.h"
#include "base/frame_image.h"
#include "base/log.h"
#include "base/parallel.h"
#include "nyxa/engine_state.h"
#include "nyxa/merge/merge.h"
#include "plexo/plexo.h"

namespace nyxe {
namespace {

// `src` holds B, G and R for each sample of `dst`, which takes the one that its Bayer position sees. Both have even
// sizes.
void BGRInvert2bayer(View<const std::uint16_t> src, View<std::uint16_t> dst, int bayer) {
    constexpr std::array<int, 4> kPlace = {2, 1, 1, 0}; // of R, Gr, Gb, B in a pixel of `src`
    const std::array<int, 4> channels = bayer_channels(bayer);
    parallel_rows(dst.height(), dst.width(), [&](int y) {
        const std::uint16_t* even = src.row(y) + kPlace[channels[y % 2 * 2]];
        const std::uint16_t* odd = src.row(y) + 3 + kPlace[channels[y % 2 * 2 + 1]];
        std::uint16_t* out = dst.row(y);
        for (int x = 0; x < dst.width(); x += 2) {
            out[x] = even[3 * x];
            out[x + 1] = odd[3 * x];
        }
    });
}

// Hands the merge's questions and its picture on to the caller. A cancelled merge ends early but doesn't say so: this
// remembers it.
struct Caller {
    MergeJob& job;
    bool cancelled = false;

    static std::int64_t ask(std::int64_t done, std::int64_t all, void* parameter) {
        auto& caller = *static_cast<Caller*>(parameter);
        const std::int64_t answer = caller.job.ask ? caller.job.ask(done, all) : 0;
        caller.cancelled |= answer == KEL_NYXE_ERR_CANCELLED;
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
    plexo.method = job.param.methods.merge;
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
    plexo.frameCount = static_cast<int>(job.frames.size());
    plexo.refIndex = 0;
    constexpr int kInPlace = 1; // as any descriptor says
    const bool all_in_place = plexo_reaches_all_memory(plexo);
    for (int i = 0; i < plexo.frameCount; ++i) {
        const _tag_RAWImage& frame = job.frames[i];
        plexo.inputImages[i] = as_image(frame);
        plexo.fds[i] = all_in_place ? kInPlace : frame.rpc_fd;
        PRAX_qv::logPrint(2, "input[%02d] rpc_fd=%d", i, frame.rpc_fd);
    }
    PRAX_qv::logPrint(2, "output rpc_fd=%d", job.frames.back().rpc_fd);
}

} // namespace

int run_plexo(MergeJob& job) {
    const ModuleVersionInfo version = plexo_version();
    PRAX_qv::logPrint(1, "PLEXO_Version:%s date:%s", version.version, version.date);
    if (job.frames.size() > plexo_param::kMaxFrames) return KEL_NYXE_ERR_INVALID_PARAM;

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
