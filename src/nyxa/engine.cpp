#include "nyxa/engine.h"

#include <new>

#include "base/legal_notice.h"
#include "base/result.h"
#include "nyxa/engine_state.h"

namespace nyxe {

int Duskmerge_Init(void*, Engine*& engine, const DSKMG_Param&) {
    engine = new (std::nothrow) Engine;
    return engine != nullptr ? KEL_NYXE_OK : KEL_NYXE_ERR_NO_MEMORY;
}

int Duskmerge_Run(void*, Engine*, const std::vector<_tag_RAWImage>&, DSKMG_Param&, OvlxImage&,
                  KEL_NYXE_ProgressCallback, void*) {
    return kUnavailable;
}

int merge_burst_alone(void*, Engine*, const std::vector<_tag_RAWImage>&, DSKMG_Param&, OvlxImage&) {
    return kUnavailable;
}

int Duskmerge_Uninit(void*, Engine* engine) {
    delete engine;
    return KEL_NYXE_OK;
}

const ModuleVersionInfo* engine_version() {
    static const ModuleVersionInfo version = {
        6, 0, 125233004, 186, "Telvane_DUSK_MERGE_6.0.125233004.186", "Mar  2 2023, 14:27:26", kLegalNotice};
    return &version;
}

} // namespace nyxe
