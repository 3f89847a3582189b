// Stages that this build does not have. Each says so and leaves the pipeline to do without it.
#include "base/log.h"
#include "base/result.h"
#include "nyxa/merge.h"

namespace nyxe {

int mfdenoise(MergeJob&) {
    PRAX_qv::logPrint(PRAX_qv::kError, "%s is not part of this build", __func__);
    return kUnavailable;
}

} // namespace nyxe
