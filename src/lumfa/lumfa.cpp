/*
 * Carries a record through its life: lumfa_init sets defaults and allocates the workspace,
 * lumfa_run checks the record before handing it to Run, and lumfa_release frees the workspace. The
 * thread count is shared by the whole process.
 */
#include "lumfa/lumfa.h"

#include <atomic>
#include <cerrno>

#include "base/guard.h"
#include "base/legal_notice.h"
#include "base/thread_limit.h"
#include "lumfa/check.h"
#include "lumfa/report.h"
#include "lumfa/run.h"

namespace nyxe {

using namespace lumfa;

namespace {

std::atomic<int> g_threads = -1;

} // namespace

void lumfa_denoise_hook(lumfa_workspace&) {}

int lumfa_init(md& record) {
    return guarded([&] {
        // Resetting first also frees a workspace left from an earlier init.
        record = {};
        record.workspace = std::make_unique<lumfa_workspace>();
        return KEL_NYXE_OK;
    });
}

int lumfa_run(md& record) {
    StepTimes times(record, "");
    tell_record(record);
    if (!lumfa_check(record)) {
        errno = EINVAL;
        return KEL_NYXE_ERR_INVALID_PARAM;
    }
    tell_gain(record);
    times.end("lumfa camera");
    return guarded([&] {
        // Read once here, so a change made during a run counts from the next one.
        const ThreadLimit limit(g_threads);
        Run(record, times)();
        return KEL_NYXE_OK;
    });
}

int lumfa_release(md& record) {
    record.workspace.reset();
    return KEL_NYXE_OK;
}

void lumfa_set_threads(std::int32_t threads) { g_threads = threads; }

ModuleVersionInfo lumfa_version() {
    return {1, 0, 125235020, 33, "Telvane_LUMFA_1.0.125235020.33", "Feb 23 2021, 10:43:52", kLegalNotice};
}

} // namespace nyxe
