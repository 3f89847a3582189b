// Has MF merge the burst, patch by patch on the processor.
#include "base/frame_image.h"
#include "base/log.h"
#include "base/parallel.h"
#include "burst/mf_impl.h"
#include "nyxa/merge/merge.h"

namespace nyxe {

int run_raw_mf(MergeJob& job) {
    constexpr std::uint32_t kDark = 450; // lux index above which larger tiles find the motion more safely

    std::vector<_tag_RAWImage> frames = job.frames;
    for (_tag_RAWImage& frame : frames) frame.ispGain = job.digital_gain;
    PRAX_qv::logPrint(PRAX_qv::kInfo, "csvar:%.6f", static_cast<double>(job.tuning.csvar));
    MF_Impl merge(frames, static_cast<int>(frames.size()), job.gain_map,
                  {job.tuning.csvar, frames[0].luxIndex > kDark ? 64 : 32, [&job] { return job.cancelled(); },
                   job.param.methods.merge, kMergedBlack});
    PRAX_qv::logPrint(PRAX_qv::kInfo, "raw_mf run");
    const int result = merge.run();
    PRAX_qv::logPrint(PRAX_qv::kInfo, "raw_mf end");
    if (result != KEL_NYXE_OK) return result;
    copy_plane(job.frames[0].view(), job.output());
    narrow_valid_area(job.param.out_rect, merge.valid_rect());
    return KEL_NYXE_OK;
}

} // namespace nyxe
