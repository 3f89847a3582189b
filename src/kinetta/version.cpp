/*
 * Hands out one constant version record, which lives until the program ends.
 */
#include "base/legal_notice.h"
#include "kinetta/kinetta.h"

namespace nyxe {

const ModuleVersionInfo* kinetta_GetVersion() {
    static const ModuleVersionInfo version = {0, 2, 0, 46, "Telvane_Kinetta_0.2.0.46", "May 26 2021", kLegalNotice};
    return &version;
}

} // namespace nyxe
