// Stages that this build does not have. Each says so and leaves the pipeline to do without it.
#include "base/log.h"
#include "base/result.h"
#include "nyxa/merge.h"
#include "quietnet/quietnet.h"

namespace nyxe {

namespace {

int missing(const char* stage) {
    PRAX_qv::logPrint(PRAX_qv::kError, "%s is not part of this build", stage);
    return kUnavailable;
}

} // namespace

int mfdenoise(MergeJob&) { return missing(__func__); }

const ModuleVersionInfo* Quietnet_GetVersion() {
    static const ModuleVersionInfo version = {0, 0, 0, 0, "none", "", ""};
    return &version;
}
int Quietnet_Init(QuietnetContext*&, const QuietnetParam&) { return missing(__func__); }
int Quietnet_Prepare(void*, QuietnetContext*, const QuietnetParam&) { return missing(__func__); }
int Quietnet_Process(QuietnetContext*, const QuietnetParam&, std::uint16_t*, KEL_NYXE_ProgressCallback, void*) {
    return missing(__func__);
}
int Quietnet_Release(void*, QuietnetContext*, const QuietnetParam&) { return missing(__func__); }
int Quietnet_Uninit(QuietnetContext*, const QuietnetParam&) { return missing(__func__); }

} // namespace nyxe
